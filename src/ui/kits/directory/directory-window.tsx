/** A tree on the right, the contents of its chosen node on the left, and a search above them. */

import './directory.css';
import { useEffect, useRef, useState, type KeyboardEvent, type PointerEvent, type ReactNode } from 'react';
import {
  clampTreeWidth,
  TREE_PANE_DEFAULT_WIDTH,
  TREE_PANE_MAX_WIDTH,
  TREE_PANE_MIN_WIDTH,
} from '../../controls/tree-pane.ts';
import { Window } from '../../controls/window.tsx';
import { readStored, writeStored } from '../../page-storage.ts';
import { SearchBar } from '../search-bar.tsx';

interface DirectoryWindowProps {
  title: string;
  onClose: () => void;
  /** Above the title's far end: what is listed. */
  caption?: string;
  /** As `useLookupSearch` gives it. */
  search: readonly [search: string, setSearch: (search: string) => void];
  /** The arrow down in the search. */
  onDown?: () => void;
  /** Buttons that show only their icons. */
  tools: ReactNode;
  treeLabel: string;
  contentLabel: string;
  /** "شجرة الحسابات": what the separator makes wider. */
  resized: string;
  /** Under which this computer keeps the tree's width. */
  widthKey: string;
  tree: ReactNode;
  content: ReactNode;
  /** Menus. */
  children?: ReactNode;
}

export function DirectoryWindow(props: DirectoryWindowProps) {
  const { title, onClose, caption, search, onDown, tools, treeLabel, contentLabel } = props;
  const { resized, widthKey, tree, content, children } = props;
  const [width, setWidth] = useState(() => clampTreeWidth(readStored(localStorage, widthKey)));
  useEffect(() => writeStored(localStorage, widthKey, width), [widthKey, width]);
  const panes = useRef<HTMLDivElement>(null);
  const focusTree = (pane: 'firstElementChild' | 'lastElementChild'): boolean => {
    const tree = panes.current?.[pane]?.querySelector<HTMLElement>('[role="tree"]');
    tree?.focus();
    return tree != null;
  };
  // The contents may go while the keys are on them: with a deleted record.
  useEffect(() => {
    if (document.hasFocus() && document.activeElement === document.body) focusTree('firstElementChild');
  });
  return (
    <Window title={title} onClose={onClose} end={caption && <span className="soft cut">{caption}</span>}>
      <SearchBar
        search={search[0]}
        onSearch={search[1]}
        onDown={() => {
          onDown?.();
          return focusTree('lastElementChild') || (search[0].trim() === '' && focusTree('firstElementChild'));
        }}
      >
        <div className="commandbar__group" role="group" aria-label={`أدوات ${title}`}>
          {tools}
        </div>
      </SearchBar>
      <div className="window__body">
        <div className="row directory" ref={panes}>
          <section className="panel" aria-label={treeLabel} style={{ inlineSize: width }}>
            {tree}
          </section>
          <PaneSplitter
            resized={resized}
            width={width}
            onWidth={(wanted) => setWidth(clampTreeWidth(wanted))}
          />
          <section className="panel panel--grow" aria-label={contentLabel}>
            {content}
          </section>
        </div>
      </div>
      {children}
    </Window>
  );
}

interface PaneSplitterProps {
  resized: string;
  width: number;
  onWidth: (width: number) => void;
}

const KEY_STEP = 16;

/** The tree stands at the right: it grows when the separator moves to the left. */
function PaneSplitter({ resized, width, onWidth }: PaneSplitterProps) {
  const drag = useRef<{ pointer: number; x: number; width: number } | null>(null);
  const handleKey = (event: KeyboardEvent) => {
    const widths: Partial<Record<string, number>> = {
      ArrowLeft: width + KEY_STEP,
      ArrowRight: width - KEY_STEP,
      Home: TREE_PANE_MIN_WIDTH,
      End: TREE_PANE_MAX_WIDTH,
    };
    const wanted = widths[event.key];
    if (wanted === undefined) return;
    event.preventDefault();
    onWidth(wanted);
  };
  const end = (event: PointerEvent) => {
    if (drag.current?.pointer === event.pointerId) drag.current = null;
  };
  return (
    <div
      className="splitter"
      role="separator"
      tabIndex={0}
      aria-label={`تغيير عرض ${resized}`}
      title={`اسحب لتغيير عرض ${resized}`}
      aria-orientation="vertical"
      aria-valuemin={TREE_PANE_MIN_WIDTH}
      aria-valuemax={TREE_PANE_MAX_WIDTH}
      aria-valuenow={width}
      onKeyDown={handleKey}
      onDoubleClick={() => onWidth(TREE_PANE_DEFAULT_WIDTH)}
      onPointerDown={(event) => {
        event.preventDefault();
        event.currentTarget.setPointerCapture(event.pointerId);
        drag.current = { pointer: event.pointerId, x: event.clientX, width };
      }}
      onPointerMove={({ pointerId, clientX }) => {
        if (drag.current?.pointer === pointerId) onWidth(drag.current.width + drag.current.x - clientX);
      }}
      onPointerUp={end}
      onPointerCancel={end}
    />
  );
}
