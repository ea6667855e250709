import { blockErrorLines } from '../../../../common/blocks/message/block-error-lines.ts';
import { type WrittenLevel, writtenLevels } from '../../../../common/chats/line-levels.ts';
import { maxAttachments } from '../../../../common/chats/line-limits.ts';
import { dropUndefined } from '../../../../common/columns.ts';
import { errorText, throwBadRequest } from '../../../../common/errors.ts';
import { is } from '../../../../common/fields/is.ts';
import { readStringList } from '../../../../common/fields/params.ts';
import { rootTaskId } from '../../../../common/tasks/task-state.ts';
import { cutText } from '../../../../common/text/cut-text.ts';
import { guarded } from '../../../../machine/log/log.ts';
import { contextChatId, guestsStandApart } from '../../../tools/chat-context.ts';
import { defineTool } from '../../../tools/define-tool.ts';
import { givenText } from '../../../tools/given-text.ts';
import { chatToWriteIn } from '../../../tools/named-chat.ts';
import type { ToolContext } from '../../../tools/tool-context.ts';
import { reversibleEffect } from '../../../tools/tool-effect.ts';
import { filledText } from '../../../tools/tool-fields.ts';
import type { ToolCallResult } from '../../../tools/tool-result.ts';
import { errorResult, jsonResult } from '../../../tools/tool-result.ts';
import type { SentLine } from '../../../tools/waits/wait-after-step.ts';
import { readSeqOf } from '../../agent-texts/unread.ts';
import { chatBlockTarget, whyNoTarget } from '../../chat-blocks/chat-block-target.ts';
import type { NewLineSince } from '../../chat-blocks/new-lines-since.ts';
import { hasPresentHuman, lineMarksOf, newLinesSince } from '../../chat-blocks/new-lines-since.ts';
import { chatsIn } from '../../chat-blocks/parse-chat-blocks.ts';
import { attachToBlock, postChatBlock } from '../../chat-blocks/post-chat-block.ts';
import { linesSinceText } from '../../chat-blocks/texts.ts';
import { unseenText } from '../archiving.ts';
import { maxLineChars } from './chat-fields.ts';

const maxTargets = 10;
const chatsHint = 'chat.list shows mine; chat.direct opens my 1:1 with a colleague';

interface Line {
  body: string;
  level: WrittenLevel;
  files: string[];
  force: boolean;
}

interface Outcome {
  sent: (SentLine & { messageId: string; task?: string })[];
  heldIn: { chatId: string; newLines: string }[];
  /** The marks of the lines that it quotes. */
  quotes: string;
  failed: { to: string; why: string }[];
  fileProblems: Set<string>;
  /** Something was filed in a task's thread, where the agent did not ask for that. */
  isQuiet?: boolean;
  /** Why the person is not shown a line. */
  unseen?: string;
}

const toField = is.field<string | string[]>(
  {
    type: ['string', 'array'],
    minLength: 1,
    maxLength: 200,
    items: { type: 'string', minLength: 1, maxLength: 100 },
    minItems: 1,
    maxItems: maxTargets,
  },
  readStringList,
);

export const sendChatTool = defineTool({
  name: 'chat.send',
  description:
    'Posts a message into chats or task threads and confirms it went out, with its number. It posts exactly like a <chat> block (push notifies, quiet wakes nobody, files attach); I use it when I need proof that a line arrived. In a chat with a person, when others wrote there since I last saw it, it posts nothing there and answers held: true with their lines.',
  fields: {
    to: toField
      .maybe()
      .about("A chat id (such as 1.1.5) or a task id (the task's thread), or a list; default this chat."),
    text: filledText(maxLineChars),
    level: is
      .oneOf(writtenLevels)
      .maybe()
      .about('push: a notification on phone and PC; quiet: history only, wakes nobody. Default normal.'),
    files: is.list(filledText(1000), maxAttachments).maybe().about('Workspace paths or stored files to attach.'),
    force: is.boolean.maybe().about('Post even though others wrote since I last saw the chat.'),
  },
  category: 'think',
  does: 'adds',
  shows: 'theirs',
  needs: {},
  waitFor: 'chats',
  refusedToGuests: guestsStandApart,
  refusedNow(context, { to, text }) {
    if (!text.trim()) return 'Nothing to send: text is empty.';
    const { services, agent, runId } = context;
    const writer = { agentId: agent.id, runId, isAllowed: true };
    const refused = sendTargets(context, to).map((to) => ({ to, why: whyNoTarget(services, writer, to, chatsHint) }));
    return refused.every(({ why }) => why) ? nothingSent(refused) : undefined;
  },
  reaches: ({ to, files }, context) => ({ chats: sendTargets(context, to).map(roomOf(context)), files }),
  describe: ({ to, text, files }, context) => ({
    ...reversibleEffect('Send a message', to ? [to].flat().join(', ') : contextChatId(context)),
    given: givenText(dropUndefined({ text, files })),
  }),
  async run({ to, text, level = 'normal', files = [], force = false }, context) {
    const body = text.trim();
    const outcome: Outcome = { sent: [], heldIn: [], quotes: '', failed: [], fileProblems: new Set() };
    for (const target of sendTargets(context, to))
      await sendTo(context, target, { body, level, files, force }, outcome);
    return sendResult(outcome, blockErrorLines(body));
  },
});

function sendTargets(context: ToolContext, to: string | string[] = contextChatId(context) ?? []): string[] {
  const targets = [...new Set([to].flat().flatMap(chatsIn))];
  if (targets.length === 0) throwBadRequest('Give to: a chat id or a task id – chat.list shows my chats.');
  const { services, agent, runId } = context;
  if (targets.length > maxTargets) throwBadRequest(`At most ${maxTargets} chats at once.`);
  return targets.map((said) => chatToWriteIn(services, { agentId: agent.id, runId }, said));
}

/** A task stands for the room of its quest. */
function roomOf({ services }: ToolContext) {
  return (id: string) => {
    const task = services.tasks.repo.get(id);
    return task ? rootTaskId(task) : id;
  };
}

async function sendTo(context: ToolContext, to: string, { force, ...line }: Line, outcome: Outcome): Promise<void> {
  const { services, agent, runId } = context;
  const target = chatBlockTarget(services, { agentId: agent.id, runId, isAllowed: true }, to, chatsHint);
  if ('refusal' in target) {
    outcome.failed.push({ to, why: target.refusal });
    return;
  }

  const { chatId, taskId } = target;
  const newLines = force || taskId ? [] : preSendLook(context, chatId);
  if (newLines.length > 0) {
    outcome.heldIn.push({ chatId, newLines: linesSinceText(newLines) });
    outcome.quotes += `${lineMarksOf(newLines)} `;
    return;
  }
  try {
    const writer = { agentId: agent.id, runId, target };
    const { attachments, errors } = await attachToBlock(services, { ...writer, isAllowed: true }, line.files);
    const message = postChatBlock(services, { ...line, ...writer, attachments });
    outcome.sent.push(dropUndefined({ chatId, seq: message.seq, messageId: message.id, task: taskId }));
    if (message.silent && line.level === 'normal') outcome.isQuiet = true;
    outcome.unseen ??= unseenText(services, message);
    for (const problem of errors) outcome.fileProblems.add(problem);
  } catch (error) {
    services.log.warn('chat.send not posted', { runId, error: errorText(error) });
    outcome.failed.push({ to, why: `It failed to post (${cutText(errorText(error), 200)}); it did not arrive.` });
  }
}

function preSendLook({ services, agent, runId }: ToolContext, chatId: string): NewLineSince[] {
  const look = () => {
    if (!hasPresentHuman(services, chatId)) return [];
    const seen = services.turns.seenSeq(agent.id, runId, chatId) || readSeqOf(services, agent.id, chatId);
    return newLinesSince(services, { agentId: agent.id, runId }, chatId, seen, 0);
  };
  return guarded(services.log, 'the pre-send look of chat.send failed', look, { runId, chatId }) ?? [];
}

function sendResult(
  { sent, heldIn, quotes, failed, fileProblems, isQuiet, unseen }: Outcome,
  blocks: string[],
): ToolCallResult {
  const details = dropUndefined({
    sent: sent.length > 0 ? sent : undefined,
    failed: failed.length > 0 ? failed : undefined,
    blocks: sent.length > 0 && blocks.length > 0 ? blocks : undefined,
    quiet: isQuiet && "In a task's thread it wakes only whom it names with @; others read it there later.",
    archived: unseen,
    files: fileProblems.size > 0 ? `${[...fileProblems].join(' ')} The text went out without them.` : undefined,
  });
  if (heldIn.length > 0) {
    const next = 'Read them; send again with force: true if your line still adds something.';
    return { ...jsonResult({ ok: false, held: true, heldIn, next, ...details }), quotes };
  }
  if (sent.length > 0) return jsonResult({ ok: failed.length === 0, ...details });
  return { ...errorResult(nothingSent(failed)), structured: { ok: false, sent, failed } };
}

function nothingSent(failed: readonly { to: string; why?: string }[]): string {
  return `Nothing was sent. ${failed.map(({ to, why }) => `${to}: ${why}`).join(' ')}`;
}
