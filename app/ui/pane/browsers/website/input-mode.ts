import { useState } from 'preact/hooks';
import { readLocal, writeLocal } from '../../../foundation/storage/local-store.ts';

type InputMode = 'touch' | 'pad';

const INPUT_MODE_KEY = 'ot.remote.inputMode';

/** How fingers use a website that runs elsewhere: kept in this browser, for all of them. */
export function useInputMode(): [mode: InputMode, toggle: () => void] {
  const [mode, setMode] = useState<InputMode>(readLocal(INPUT_MODE_KEY) === 'pad' ? 'pad' : 'touch');
  function toggle(): void {
    const next = mode === 'pad' ? 'touch' : 'pad';
    setMode(next);
    writeLocal(INPUT_MODE_KEY, next);
  }
  return [mode, toggle];
}
