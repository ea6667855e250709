import { basename } from 'node:path';
import { blockErrorLines } from '../../../common/blocks/message/block-error-lines.ts';
import { errorText } from '../../../common/errors.ts';
import { isFileId } from '../../../common/ids.ts';
import type { Attachment, Message } from '../../../common/records/message.ts';
import { guarded, guardedAsync } from '../../../machine/log/log.ts';
import { fileIdOfRef } from '../../media/blocks/agent-attachments.ts';
import { resolveWorkspacePath } from '../../media/blocks/deliverable-paths.ts';
import { folderOfRun } from '../../media/paths/folder-of-run.ts';
import type { Services } from '../../services.ts';
import { wordsOfTurn } from '../../turns/input/words-of.ts';
import { isInLiveCall } from '../chats/call-running.ts';
import type { ReadSoFar } from '../delivery/read-through.ts';
import { type ChatTarget, chatBlockTarget } from './chat-block-target.ts';
import { DeliveryNotes, type Tell } from './delivery-notes.ts';
import { lineMarksOf, type NewLineSince, newLinesSince } from './new-lines-since.ts';
import { type ChatBlock, chatBlockKey, closingTag, parseChatBlocks } from './parse-chat-blocks.ts';
import { attachToBlock, postChatBlock } from './post-chat-block.ts';
import * as texts from './texts.ts';

export interface DeliveryOptions {
  agentId: string;
  runId: string;
  /** What the agent has read by now in this turn. */
  readSoFar(): ReadSoFar;
  /** A block held after the engine has ended wakes the agent; without this it is posted after all. */
  wakeOnHold: boolean;
  /** Runs of the same work that were cut off: what they posted does not go out again. */
  earlierRunIds?: readonly string[];
}

interface Taken {
  block: ChatBlock;
  key: string;
  /** Which text it stood in: the stream, or the n-th finished one. */
  marker: 'stream' | number;
  mayTell: boolean;
  /** How many texts the agent had finished before. */
  behind: number;
  /** What the agent had read when it wrote the block. */
  read: ReadSoFar;
}

const imitatedCall = /^\s*\[(?:ran [\w.-]+[:\]]|record of an earlier call|output of|its output)/;

/** Posts the chat blocks of one run as soon as each is complete, each once, one after another. */
export class ChatBlockDelivery {
  readonly notes: DeliveryNotes;
  /** The chats that a block has reached. */
  readonly posted = new Set<string>();
  readonly #startedAt: number;
  readonly #seen = new Set<string>();
  readonly #failed = new Set<string>();
  readonly #heldIn = new Map<string, Taken['marker']>();
  /** By block, then by chat. */
  readonly #lineIds = new Map<string, Map<string, string>>();
  readonly #chatsOnHold = new Set<string>();
  /** The held blocks that the agent's next turn brings up. */
  readonly #broughtUp = new Set<string>();
  #buffer = '';
  /** The buffer's end, kept apart: to look into a growing string copies all of it. */
  #tail = '';
  #finishedTexts = 0;
  #queue: Promise<unknown> = Promise.resolve();

  constructor(
    private readonly services: Services,
    private readonly options: DeliveryOptions,
  ) {
    this.notes = new DeliveryNotes(services, options.runId);
    this.#startedAt = services.clock.now();
  }

  attach(tell: Tell): void {
    this.notes.attach(tell);
    this.#clearBuffer();
  }

  text(delta: string): void {
    const tail = this.#tail + delta;
    this.#tail = tail.slice(1 - closingTag.length);
    this.#buffer += delta;
    if (!tail.includes(closingTag)) return;
    const end = this.#buffer.lastIndexOf(closingTag) + closingTag.length;
    this.#take(parseChatBlocks(this.#buffer.slice(0, end)).blocks, 'stream', true);
    this.#buffer = this.#buffer.slice(end);
  }

  /** A finished text: one written before a tool call, or with `closing` the answer. */
  segment(text: string, closing = false, runItemId?: string): ChatBlock[] {
    this.#clearBuffer();
    const { blocks } = parseChatBlocks(text, { final: true });
    this.#take(blocks, ++this.#finishedTexts, !closing);
    this.#enqueue(() => {
      // Written again, a block that failed is tried again.
      for (const key of this.#failed) this.#seen.delete(key);
      this.#failed.clear();
      const messageIds = this.lineIdsOf(blocks);
      if (runItemId && messageIds.length > 0) this.services.runs.updateItem(runItemId, { data: { messageIds } });
    });
    return blocks;
  }

  /** Text was written that reached the runtime only as the model service's summary. */
  unseen(): void {
    this.#enqueue(() => this.notes.summaryOnly());
  }

  /** The turn ended early. */
  cut(): void {
    const last = parseChatBlocks(this.#buffer, { final: true }).blocks.at(-1);
    if (last) void this.notes.problem(texts.cutOffText(last.to.join(' ')), false);
    this.#clearBuffer();
  }

  async done(): Promise<void> {
    await this.#queue;
  }

  /** Whether any of the blocks is in its chat, or held and brought up again. */
  wentOut(blocks: readonly ChatBlock[]): boolean {
    return blocks.some((block) => this.#broughtUp.has(chatBlockKey(block))) || this.lineIdsOf(blocks).length > 0;
  }

  lineIdsOf(blocks: readonly ChatBlock[]): string[] {
    return [...new Set(blocks.flatMap((block) => [...(this.#lineIds.get(chatBlockKey(block))?.values() ?? [])]))];
  }

  #clearBuffer(): void {
    this.#buffer = '';
    this.#tail = '';
  }

  #take(blocks: ChatBlock[], marker: Taken['marker'], mayTell: boolean): void {
    const read = this.options.readSoFar();
    for (const block of blocks) {
      const key = chatBlockKey(block);
      if ((!block.body && !block.files.trim()) || (this.#seen.has(key) && !this.#isWrittenAgain(key, marker))) continue;
      this.#seen.add(key);
      this.#heldIn.delete(key);
      const problem = problemOf(block);
      const taken = { block, key, marker, mayTell, behind: this.#finishedTexts, read };
      this.#enqueue(() => (problem ? this.notes.problem(problem, mayTell, taken) : this.#post(taken)));
    }
  }

  /** A finished text repeats what was streamed; only a later one counts as the agent's insisting on a held block. */
  #isWrittenAgain(key: string, marker: Taken['marker']): boolean {
    const heldIn = this.#heldIn.get(key);
    return heldIn !== undefined && (marker === 'stream' || (heldIn !== 'stream' && heldIn !== marker));
  }

  #enqueue(step: () => unknown): void {
    const { runId } = this.options;
    this.#queue = this.#queue.then(() =>
      guardedAsync(this.services.log, 'chat block delivery failed', step, { runId }),
    );
  }

  async #post(taken: Taken): Promise<void> {
    const { runId } = this.options;
    if (!(await this.services.turns.goesOnHere(runId))) return;
    const fail = (text: string) => {
      this.#failed.add(taken.key);
      return this.notes.problem(text, taken.mayTell, taken);
    };
    for (const to of taken.block.to) {
      try {
        const target = chatBlockTarget(this.services, { ...this.options, text: taken.block.body }, to);
        if ('refusal' in target) await fail(texts.refusedText(to, target.refusal));
        else await this.#postTo(to, target, taken);
      } catch (error) {
        this.services.log.warn('chat block not posted', { runId, error: errorText(error) });
        await fail(texts.failedPostText(to, errorText(error)));
      }
    }
  }

  async #postTo(to: string, target: ChatTarget, taken: Taken): Promise<void> {
    const { agentId, runId, earlierRunIds = [] } = this.options;
    const { block, key, mayTell, read } = taken;
    const { chatId } = target;
    const reached = (messageId: string) => {
      this.posted.add(chatId);
      this.notes.wentOut(taken);
      this.#lineIds.set(key, (this.#lineIds.get(key) ?? new Map()).set(chatId, messageId));
    };
    const sentAs = (part = '', files = block.files) => {
      // Without the chat's id, which may have changed since an earlier run.
      const clientIdIn = (run: string) => `block:${run}:${chatBlockKey({ ...block, files, to: [] })}${part}`;
      const [line] = [runId, ...earlierRunIds].flatMap(
        (run) => this.services.chats.messageStore.sent(chatId, clientIdIn(run)) ?? [],
      );
      return { clientId: clientIdIn(runId), line };
    };
    const whole = sentAs();
    const files = await filesNamedInTag(this.services, runId, block.files);
    // Up to 0.3.60, the id of a line did not tell its files.
    const former = files.length > 0 ? sentAs('', '').line : undefined;
    const before = whole.line ?? (former && holdsAll(former, files) ? former : undefined);
    if (before) return reached(before.id);
    if (await this.#holds(to, chatId, taken)) return;

    const writer = { agentId, runId, target };
    const { attachments, errors } = await attachToBlock(this.services, writer, files);
    // A line that lacks files is another one: written again when they are there, the block goes out with them.
    const { clientId, line } =
      errors.length > 0 ? sentAs(` with ${attachments.map(({ fileId }) => fileId).join()}`) : whole;
    const { body, level, unread } = block;
    reached((line ?? postChatBlock(this.services, { body, level, ...writer, attachments, clientId, read })).id);
    if (errors.length > 0) {
      this.#failed.add(key);
      await this.notes.problem(texts.fileErrorsText(to, errors), mayTell, taken);
    }
    const faults = [
      ...blockErrorLines(body),
      ...(unread.length > 0 ? [texts.unreadInTagText(block.to.join(' '), unread)] : []),
    ];
    for (const fault of faults) await this.notes.fault(fault, mayTell);
  }

  /** Holds a block back, once for each chat, when others wrote there after what the agent has seen. */
  async #holds(to: string, chatId: string, { block, key, marker, read }: Taken): Promise<boolean> {
    const { services, options } = this;
    const { agentId } = options;
    // In a call the person waits for each whom they asked.
    if (this.#chatsOnHold.has(chatId) || isInLiveCall(services, agentId, chatId)) return false;
    const seenSeq = read.get(chatId) ?? 0;
    const newLines = () => newLinesSince(services, options, chatId, seenSeq, this.#startedAt);
    const lines = newLines();
    if (lines.length === 0) return false;

    const text = texts.heldBlockText(to, lines);
    const tell = (quoted: NewLineSince[]): Promise<boolean> =>
      this.notes.tell(texts.heldBlockText(to, quoted), {
        chatId,
        marks: lineMarksOf(quoted),
        takenBack: () => void tell(newLines()),
      });
    const wake = () => {
      const masked = (text: string) => services.secrets.redact(text);
      const note = texts.heldLastTurnText(to, masked(block.body), masked(block.files));
      const about = { agentId, conversationId: chatId, wokenBy: wordsOfTurn(services, options.runId) };
      services.wakes.wake({ ...about, reason: 'message', note, coalesceKey: `held:${chatId}` });
      return true;
    };
    if (await tell(lines)) {
      this.#heldIn.set(key, marker);
      this.notes.record(text, 'chat block held');
    } else if (options.wakeOnHold && guarded(services.log, 'the wake for a held block failed', wake)) {
      this.#broughtUp.add(key);
      this.notes.record(`${text} (My turn had ended: a new turn brings it.)`, 'chat block held');
    } else return false;
    this.#chatsOnHold.add(chatId);
    return true;
  }
}

function problemOf({ to, body }: ChatBlock): string | undefined {
  if (to.length === 0) return texts.noChatIdText;
  if (!body) return texts.refusedText(to.join(' '), texts.onlyFilesText);
  return imitatedCall.test(body) ? texts.imitatedCallText(to.join(' ')) : undefined;
}

function holdsAll({ attachments }: Message, files: readonly string[]): boolean {
  const isNamed = ({ name, fileId }: Attachment) => files.some((file) => file === fileId || basename(file) === name);
  return attachments.length === files.length && attachments.every(isNamed);
}

const maxCommas = 6;
/** With a letter in it: "Meyer 1.2" is no file yet. */
const ending = /\.(?=\d*[a-zA-Z])(?:[a-z\d]{1,8}|[A-Z\d]{1,8})$/;

/**
 * The files that a block's tag names. A name may hold a comma itself, so the longest that there is counts: "Meyer, Offer.pdf" is
 * not the "Offer.pdf" of somebody else. What names no file and has no ending is the beginning of a name, too.
 */
async function filesNamedInTag(services: Services, runId: string, written: string): Promise<string[]> {
  if (!written.trim()) return [];
  const folder = folderOfRun(services, runId);
  const isThere = async (name: string) =>
    isFileId(fileIdOfRef(services.paths, name)) ||
    !('refusal' in (await resolveWorkspacePath(services.paths, name, folder)));

  const pieces = written.split(/([,;\n])/);
  const between = (from: number, to: number) => unquoted(pieces.slice(from, to).join('').trim());
  const names: string[] = [];
  // Every second piece is what parts them.
  for (let from = 0; from < pieces.length; ) {
    if (!between(from, from + 1)) {
      from += 2;
      continue;
    }
    let to = Math.min(pieces.length, from + 2 * maxCommas + 1);
    while (to > from && !(await isThere(between(from, to)))) to -= 2;
    if (to <= from) for (to = from + 1; to < pieces.length && !ending.test(between(from, to)); ) to += 2;
    names.push(between(from, to));
    from = to + 1;
  }
  return names;
}

function unquoted(name: string): string {
  return /^(["'])(.*)\1$/s.exec(name)?.[2]?.trim() ?? name;
}
