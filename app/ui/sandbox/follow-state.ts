import { asObject } from '../../../common/json.ts';
import { hasListeners, onHost, tellListeners } from './host-link.ts';

/** For so long nothing new comes from the other window: the person has stopped typing there. */
const quietMs = 1000;

/** Whether the app could start anew without losing what was typed since, and without doing so again and again. */
let mayStartAnew = true;

/** An app that does not listen for another window's state would write its own old one over it, so it starts anew. */
export function followState(): void {
  let starting: ReturnType<typeof setTimeout> | undefined;
  addEventListener('input', () => (mayStartAnew = false), { capture: true });
  onHost('ui/notifications/state-changed', (params) => {
    if (hasListeners('state')) return tellListeners('state', asObject(params).state);
    clearTimeout(starting);
    starting = setTimeout(() => mayStartAnew && location.reload(), quietMs);
  });
}

/** A game saves by itself, without a press: two of them would start each other anew for ever. */
export function noteSaved(): void {
  mayStartAnew = navigator.userActivation?.isActive === true;
}
