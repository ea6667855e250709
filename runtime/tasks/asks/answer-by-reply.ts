import { summaryLine } from '../../../common/blocks/answers/answer-text.ts';
import { isAccessRequestTodo, isImportantAsk } from '../../../common/blocks/ask-rules.ts';
import { yesNoOptions } from '../../../common/blocks/catalog/aliases.ts';
import { isHumanId } from '../../../common/ids.ts';
import { type JsonObject, trimmed } from '../../../common/json.ts';
import type { Message } from '../../../common/records/message.ts';
import type { Task } from '../../../common/records/task.ts';
import { choiceOptions } from '../../../common/tasks/cards/waiting-card.ts';
import { assigneeOf, isClosedStatus } from '../../../common/tasks/task-state.ts';
import { guarded } from '../../../machine/log/log.ts';
import type { Services } from '../../services.ts';

const maxCandidates = 10;

/** For every new line: a typed reply to an ask closes its to-do. The reply itself reaches the asker like any line. */
export function answerByReply(services: Services, { kind, replyTo, authorId, body }: Message): void {
  const text = body.trim();
  if (kind !== 'text' || !replyTo || !isHumanId(authorId) || !text) return;
  guarded(services.log, 'answering an ask by reply failed', () => {
    const todo = meantBy(text, asksOfLine(services, replyTo, authorId));
    if (todo)
      services.tasks.finish(todo.id, { status: 'done', summary: summaryLine(text), answer: { text } }, authorId);
  });
}

function asksOfLine({ tasks }: Services, messageId: string, personId: string): Task[] {
  return tasks.repo
    .personTodosOfLine(messageId)
    .filter(({ status, widget }) => !isClosedStatus(status) && widget)
    .reverse()
    .slice(0, maxCandidates)
    .filter(({ widget }) => widget?.type !== 'timer' && widget?.type !== 'app')
    .filter((todo) => !isAccessRequestTodo(todo) && assigneeOf(todo) === personId);
}

/** Of several asks, only one that offers the reply as an answer. */
function meantBy(reply: string, asks: Task[]): Task | undefined {
  if (asks.length < 2) return asks[0];
  const matching = asks.filter(({ widget }) =>
    offeredWords(widget).some((word) => word.toLowerCase() === reply.toLowerCase()),
  );
  return matching.findLast(({ priority, widget = {} }) => priority >= 1 || isImportantAsk(widget)) ?? matching.at(-1);
}

function offeredWords({ type, options, confirmLabel }: JsonObject = {}): readonly string[] {
  if (type === 'choice') return choiceOptions(options).map(({ label }) => label);
  if (type === 'confirm') return [trimmed(confirmLabel) || 'Done'];
  return type === 'approve' ? yesNoOptions : [];
}
