/** What the main window knows of the open company, and how it keeps the user's session alive. */

import { useEffect, useRef, useState } from 'react';
import type { CompanyFile } from '../../contract/records.ts';
import type { DocumentPattern } from '../../shared/documents/document-patterns.ts';
import { listCustomDocumentPatterns } from '../../shared/documents/pattern-settings.ts';
import { ask, bridge, useHostEvent } from '../bridge.ts';
import { keysWaitFor } from '../controls/lookups-under-way.ts';
import { useOnFocus } from '../on-focus.ts';

const HEARTBEAT_INTERVAL = 45_000;

interface CompanyState {
  /** Null until the host has said so. */
  isPresent: boolean | null;
  company: CompanyFile | null;
}

export function useActiveCompany() {
  const [state, setState] = useState<CompanyState>({ isPresent: null, company: null });
  const [isSelecting, setIsSelecting] = useState(false);
  const latest = useRef(0);

  useOnFocus(() => {
    const own = (latest.current += 1);
    const read = async () => {
      const isPresent = (await bridge().hasActiveDatabase?.()) ?? false;
      const company = isPresent ? await bridge().getActiveDatabase?.() : null;
      // What an event has said since is newer.
      if (own === latest.current) setState({ isPresent, company: company ?? null });
    };
    void read();
  });
  useHostEvent('onActiveDatabaseChanged', (company) => {
    latest.current += 1;
    setState({ isPresent: company !== null, company });
    void keysWaitFor(Promise.resolve()); // until the workspace knows its keys
  });

  useEffect(() => {
    void bridge()
      .getDatabaseSelectionState?.()
      .then((answer) => setIsSelecting(answer));
  }, []);
  useHostEvent('onDatabaseSelectionStateChanged', setIsSelecting);

  const isUsable = state.isPresent === true && !isSelecting;
  return { ...state, isSelecting, isUsable, database: state.company?.database ?? '' };
}

/** The company's own document types, for the menus. */
export function useCustomPatterns(isPresent: boolean, database: string): readonly DocumentPattern[] {
  const company = isPresent ? `company:${database}` : '';
  const [loaded, setLoaded] = useState<{ company: string; patterns: DocumentPattern[] }>();

  useOnFocus(() => {
    if (!company) return;
    void ask('getDocumentPatterns').then((answer) => {
      if (answer.ok) setLoaded({ company, patterns: listCustomDocumentPatterns(answer.settings) });
    });
  }, company);
  useHostEvent('onDocumentPatternsChanged', ({ settings }) =>
    setLoaded({ company, patterns: listCustomDocumentPatterns(settings) }),
  );
  return loaded && company && loaded.company === company ? loaded.patterns : NO_PATTERNS;
}
const NO_PATTERNS: readonly DocumentPattern[] = [];

/** The host signs him out when the session was ended elsewhere. Answers whether the server was there at the last beat. */
export function useSessionHeartbeat(isUsable: boolean, database: string): boolean {
  const [isConnected, setIsConnected] = useState(true);
  useEffect(() => {
    if (!isUsable) return;
    const beat = () =>
      void ask('heartbeatActiveSession').then((answer) => setIsConnected(!(answer.ok && answer.offline)));
    beat();
    const timer = setInterval(beat, HEARTBEAT_INTERVAL);
    return () => clearInterval(timer);
  }, [isUsable, database]);
  return isConnected;
}
