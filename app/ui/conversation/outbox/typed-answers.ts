// What the person has typed into an ask and not sent is theirs to send. The runtime hears of it before their next words in
// the chat, or it would take these for the answer.

import { isPlainObject } from '../../../../common/json.ts';
import { Outbox } from '../../data/storage/outbox.ts';
import type { Outcome } from '../../data/storage/outbox-delivery.ts';
import { rpc } from '../../foundation/link/rpc.ts';
import { isPassingFailure } from '../../foundation/link/rpc-error.ts';
import type { AnswerTarget } from '../blocks/asks/receipts.ts';

interface TypedNote {
  key: string;
  at: number;
  target: AnswerTarget;
  typed: boolean;
}

const typedOutbox = new Outbox<TypedNote>({
  prefix: 'typed:',
  key: ({ key }) => key,
  at: ({ at }) => at,
  valid: (value): value is TypedNote =>
    isPlainObject(value) && typeof value.key === 'string' && isPlainObject(value.target),
});

const delivery = typedOutbox.delivery(send);

/** While an answer is typed into an ask on any device, what the person says in the chat doesn't answer it. */
export async function noteTyped(key: string, target: AnswerTarget, typed: boolean): Promise<void> {
  void typedOutbox.put({ key, target, typed, at: Date.now() });
  if (rpc.isOpen) await tellTyped();
}

/** Now, and from then on over every new link. */
export function tellTyped(): Promise<void> {
  delivery.start();
  return delivery.run();
}

/** An older PC refuses it, and takes the next words for the answer. */
async function send({ target, typed }: TypedNote): Promise<Outcome> {
  const { messageId, blockIndex } = target.kind === 'block' ? target : {};
  const todo = target.kind === 'task' ? { id: target.taskId } : { messageId, blockIndex };
  return rpc.call('todos.typed', { ...todo, typed }).then(
    () => 'sent',
    (error) => (isPassingFailure(error) ? 'waiting' : 'refused'),
  );
}
