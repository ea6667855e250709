import { uiBlockAt } from '../../common/blocks/message/message-blocks.ts';
import { OstrelError } from '../../common/errors.ts';
import { isGiven, isPlainObject } from '../../common/json.ts';
import { refuseNotBuilt } from '../not-built.ts';
import type { Services } from '../services.ts';
import { type BlockRef, blockTodo } from '../tasks/asks/block-todo.ts';
import { secretFormFields } from './form-secrets.ts';

const handlePattern = /^secret:\/\/[\w-]{1,64}$/;

/** Runs `step` with an answer that holds no password or key: what was typed into a form's secret fields never reaches it. */
export async function withAnswerSecrets<Result>(
  services: Services,
  target: { taskId: string } | BlockRef,
  answer: unknown,
  { secure }: { secure: boolean },
  step: (answer: unknown) => Result,
): Promise<Result> {
  if (!isPlainObject(answer) || !isPlainObject(answer.values)) return step(answer);
  const todo =
    'taskId' in target ? services.tasks.get(target.taskId) : blockTodo(services, target.messageId, target.blockIndex);
  const block =
    'taskId' in target ? undefined : uiBlockAt(services.chats.message(target.messageId)?.body ?? '', target.blockIndex);
  const names = [block, todo?.widget].flatMap(secretFormFields).map(({ name }) => name.toLowerCase());
  const isSecret = ([name, value]: [string, unknown]) => names.includes(name.toLowerCase()) && isTyped(value);
  const entries = Object.entries(answer.values);
  if (!entries.some(isSecret)) return step(answer);

  if (!secure) {
    const text = 'Secrets can only be entered over HTTPS or on the PC. Open the app through its HTTPS address.';
    throw new OstrelError('forbidden', text);
  }
  if (todo?.status === 'done' && todo.result?.answer !== undefined) {
    return step({ ...answer, values: Object.fromEntries(entries.filter((entry) => !isSecret(entry))) });
  }
  return refuseNotBuilt("storing a form's secrets");
}

function isTyped(value: unknown): boolean {
  return typeof value === 'string' ? value !== '' && !handlePattern.test(value) : isGiven(value);
}
