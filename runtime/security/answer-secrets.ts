import { uiBlockAt } from '../../common/blocks/message/message-blocks.ts';
import { OstrelError } from '../../common/errors.ts';
import { asObject, isGiven, type JsonObject, trimmed } from '../../common/json.ts';
import { type CallerScope, writesAsOwner } from '../../common/rpc.ts';
import { secretHandle } from '../../common/secrets/secret-handles.ts';
import { firstChars } from '../../common/text/cut-text.ts';
import type { Services } from '../services.ts';
import { type BlockRef, blockTodo } from '../tasks/asks/block-todo.ts';
import { type SecretField, secretFormFields } from './form-secrets.ts';
import { checkAnswerValue } from './secrets/answers/answer-secret-kind.ts';
import { answerGroupId, answerSecretId, type SecretForm, storeAnswer } from './secrets/answers/store-answer.ts';
import { captureWords, storeWords } from './secrets/capture/capture-words.ts';
import { rememberEntries } from './secrets/vault/remember-entries.ts';

type Target = { taskId: string } | BlockRef;

const handlePattern = /^secret:\/\/[\w-]{1,64}$/;

/**
 * Runs `step` with an answer that holds no password or key: what was typed into a form's secret fields goes to the
 * vault, and the step gets the handles. When the step fails, the vault is as it was before.
 */
export async function withAnswerSecrets<Result>(
  services: Pick<Services, 'log' | 'db' | 'secrets' | 'agents' | 'chats' | 'tasks'>,
  target: Target,
  answer: unknown,
  { secure, scope }: { secure: boolean; scope: CallerScope },
  step: (answer: unknown) => Result,
): Promise<Result> {
  const writing = { byPerson: writesAsOwner(scope) };
  const values = Object.entries(asObject(asObject(answer).values));
  const forms = values.length > 0 ? formsOfAnswer(services, target) : [];
  const typed = values.flatMap(([key, value]) => {
    const found = isTyped(value) ? fieldNamed(forms, key) : undefined;
    return found ? { ...found, key, value } : [];
  });
  const [first] = typed;
  if (!first) return step(await captureWords(services, answer, writing));
  if (!secure) {
    const text = 'Secrets can only be entered over HTTPS or on the PC. Open the app through its HTTPS address.';
    throw new OstrelError('forbidden', text, { details: { needsSecure: true } });
  }

  // One at a time: of two answers to one form, the second must see that the first has ended the to-do.
  return services.secrets.captures.run(async () => {
    const take = async (values: [string, unknown][]) =>
      step(await storeWords(services, { ...asObject(answer), values: Object.fromEntries(values) }, writing));
    const todo = todoOf(services, target);
    const plain = values.filter(([key]) => !typed.some((entry) => entry.key === key));
    if (todo?.status === 'done' && todo.result?.answer !== undefined) {
      return take(plain);
    }
    const base = todo?.id ?? ('taskId' in target ? target.taskId : `${target.messageId}:${target.blockIndex}`);
    const entries = typed.map(({ key, field, value }) => ({
      key,
      field,
      id: answerSecretId(base, field.name),
      value: checkAnswerValue(field, value),
    }));
    const groupId = answerGroupId(base);
    const restore = await rememberEntries(services.secrets, groupId, entries);
    try {
      await storeAnswer(services, first.form, groupId, entries);
      return await take([...plain, ...entries.map(({ key, id }): [string, string] => [key, secretHandle(id)])]);
    } catch (error) {
      restore();
      throw error;
    }
  });
}

function todoOf(services: Pick<Services, 'db' | 'chats' | 'tasks'>, target: Target) {
  return 'taskId' in target
    ? services.tasks.get(target.taskId)
    : blockTodo(services, target.messageId, target.blockIndex);
}

/** The block that is answered, and the widget of its to-do, which a later block may have taken over. */
function formsOfAnswer(services: Pick<Services, 'db' | 'agents' | 'chats' | 'tasks'>, target: Target): SecretForm[] {
  const formOf = (widget: JsonObject | undefined, authorId: string | undefined, title = '') => ({
    title: trimmed(widget?.title) || title,
    why: firstChars(trimmed(widget?.why), 500) || undefined,
    author: authorId ? services.agents.get(authorId)?.id : undefined,
    fields: secretFormFields(widget),
  });
  const todo = todoOf(services, target);
  const ofTodo = formOf(todo?.widget, todo?.createdBy, todo?.title);
  if ('taskId' in target) return [ofTodo];
  const line = services.chats.message(target.messageId);
  return [formOf(uiBlockAt(line?.body ?? '', target.blockIndex), line?.authorId), ofTodo];
}

function fieldNamed(forms: SecretForm[], key: string): { form: SecretForm; field: SecretField } | undefined {
  return forms
    .flatMap((form) => form.fields.map((field) => ({ form, field })))
    .find(({ field }) => field.name.toLowerCase() === key.toLowerCase());
}

function isTyped(value: unknown): boolean {
  return typeof value === 'string' ? value !== '' && !handlePattern.test(value) : isGiven(value);
}
