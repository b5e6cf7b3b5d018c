/** Asks before the program ends. */

import { useEffect, useRef } from 'react';
import { bridge } from '../../bridge.ts';
import { Button } from '../../controls/button.tsx';
import { Window } from '../../controls/window.tsx';
import type { ScreenProps } from '../../routes.ts';

export default function QuitConfirmWindow({ onClose }: ScreenProps) {
  const cancel = useRef<HTMLButtonElement>(null);
  useEffect(() => cancel.current?.focus(), []);
  return (
    <Window title="إنهاء البرنامج؟" backdrop="quit" onClose={onClose} hideMinimizeAndMaximize>
      <div
        className="window__body window__body--dialog"
        onKeyDown={(event) => event.key === 'Escape' && onClose()}
      >
        <p>هل تريد إغلاق مورفان للمحاسبة الآن؟</p>
        <div className="dialog__buttons">
          <Button ref={cancel} onClick={onClose}>
            إلغاء
          </Button>
          <Button kind="danger" onClick={() => void bridge().quitApp?.()}>
            إنهاء
          </Button>
        </div>
      </div>
    </Window>
  );
}
