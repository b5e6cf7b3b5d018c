/** Stands in the place of a screen that fails: its window is seen all the same, says so, and can be closed. */

import { Component, useEffect, type ReactNode } from 'react';
import { bridge } from './bridge.ts';
import { Button } from './controls/button.tsx';
import { StatusLine } from './controls/status.tsx';
import { Window } from './controls/window.tsx';
import { markContentReadyAfterPaint } from './page-start.ts';

export class BrokenPageGuard extends Component<{ children: ReactNode }> {
  override state: { error?: unknown } = {};

  static getDerivedStateFromError = (error: unknown) => ({ error });

  override render() {
    return 'error' in this.state ? <BrokenPage error={this.state.error} /> : this.props.children;
  }
}

function BrokenPage({ error }: { error: unknown }) {
  useEffect(markContentReadyAfterPaint, []);
  return (
    <Window title="تعذر عرض النافذة">
      <div className="window__body window__body--dialog" role="alert">
        <p>حدث خطأ في هذه النافذة ولا يمكن متابعة العمل فيها. النوافذ الأخرى وما سبق حفظه لم يتأثر.</p>
        <StatusLine state="error" message={error instanceof Error ? error.message : String(error)} />
        <div className="dialog__buttons">
          <Button onClick={() => void bridge().close?.()}>إغلاق</Button>
          <Button kind="primary" onClick={() => location.reload()}>
            إعادة المحاولة
          </Button>
        </div>
      </div>
    </Window>
  );
}
