import type { ComponentChildren } from 'preact';
import { useState } from 'preact/hooks';
import { Button } from '../../controls/button.tsx';
import { staysInside } from '../../controls/listen.ts';

const lockLabels = { locked: 'Edit', confirm: 'Yes, change it', open: 'Done' };

export interface GuardedChange {
  guarded: boolean;
  state: keyof typeof lockLabels;
  step(): void;
  lock(): void;
}

/** A control that opens only after a question. One that is not guarded is always open. */
export function useGuardedChange(guarded: boolean): GuardedChange {
  const [state, setState] = useState<GuardedChange['state']>('locked');
  return {
    guarded,
    state: guarded ? state : 'open',
    step: () => setState(state === 'locked' ? 'confirm' : 'open'),
    lock: () => setState('locked'),
  };
}

interface LockButtonProps {
  guard: GuardedChange;
  busy?: boolean;
  onDone?(): void;
}

export function LockButton({ guard: { guarded, state, step, lock }, busy, onDone = lock }: LockButtonProps) {
  if (!guarded) return null;
  return (
    <Button
      variant={state === 'confirm' ? 'danger-fill' : 'secondary'}
      busy={busy}
      onClick={state === 'open' ? onDone : step}
    >
      {lockLabels[state]}
    </Button>
  );
}

interface FocusAreaProps {
  class: string;
  onLeave(): void;
  children: ComponentChildren;
}

/** Safari gives a pressed button no focus. The area takes it instead, so that such a press is not taken for leaving. */
export function FocusArea({ onLeave, ...rest }: FocusAreaProps) {
  function onFocusOut(event: FocusEvent): void {
    if (!staysInside(event)) onLeave();
  }
  return <div tabIndex={-1} onFocusOut={onFocusOut} {...rest} />;
}
