import { computed, effect, type ReadonlySignal, signal } from '@preact/signals';
import type { RuntimeEvents } from '../../../common/events.ts';
import { together } from '../controls/listen.ts';
import { rpc } from '../foundation/link/rpc.ts';
import { canCall } from '../foundation/link/session.ts';

/** A method that answers the same as the event of its name tells. */
type StateName = 'work.state' | 'computer.activity';

interface FollowedState<State> {
  /** Null until the runtime has told it. */
  state: ReadonlySignal<State | null>;
  take(state: State): void;
  watch(): () => void;
}

export function followedState<Name extends StateName>(
  name: Name,
  read: () => Promise<RuntimeEvents[Name]>,
): FollowedState<RuntimeEvents[Name]> {
  const state = signal<RuntimeEvents[Name] | null>(null);
  const readable = computed(() => rpc.isOpen && canCall(name));

  /** An answer may be older than an event that overtook it. */
  function take(next: RuntimeEvents[Name]): void {
    if (next.at >= (state.peek()?.at ?? 0)) state.value = next;
  }

  const watch = () =>
    together(
      rpc.on(name, (next) => take(next as RuntimeEvents[Name])),
      effect(() => {
        if (readable.value) read().then(take, () => {});
      }),
    );
  return { state, take, watch };
}
