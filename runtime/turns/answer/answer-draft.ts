import { systemId } from '../../../common/ids.ts';
import { asText } from '../../../common/json.ts';
import type { Message } from '../../../common/records/message.ts';
import { unrefTimers } from '../../../common/time/timers.ts';
import { guarded } from '../../../machine/log/log.ts';
import { ingestBlockTodos } from '../../org/chat-blocks/block-todos.ts';
import { parseChatBlocks } from '../../org/chat-blocks/parse-chat-blocks.ts';
import { agentBody } from '../../org/chats/lines/agent-body.ts';
import type { AgentLine } from '../../org/chats/lines/post-agent-line.ts';
import { publishLine } from '../../org/chats/lines/publish-line.ts';
import type { ReadSoFar } from '../../org/delivery/read-through.ts';
import type { Services } from '../../services.ts';
import { isResumed } from '../input/earlier-attempts.ts';
import type { Turn } from '../run/turn.ts';
import { awaitingChat, coversAll, hasAnsweredSince, hasColleagues, noteReply } from './answer-rule.ts';
import type { Stays } from './stays-beside.ts';
import { isHeardBeside } from './words-place.ts';

const writeGapMs = 80;
/** Each write costs as much as the text is long. So that the whole costs no more than that, long texts get fewer. */
const charsPerGapMs = 10;
/** The beginning of a tag, or of an address that cannot be masked before it is whole. */
const unfinishedEnd = /(?:<chat\b[^<>]*|<[a-z/ ]{0,6}|\b(?:https?|wss?):\/\/\S*)$/i;

/**
 * The answer of a turn as it grows, from the words beside its calls and the closing ones. It shows in its chat as a
 * "streaming" line. The words may yet turn out to be the agent's own thinking, so they show only where no person but
 * the owner reads, who may read the run log anyway.
 */
export class AnswerDraft {
  /** What was said beside calls, and stands whatever follows. */
  readonly #said: string[] = [];
  /** The last words beside a call that are not among these. */
  #aside?: { text: string; stays: Stays };
  #text = '';
  /** What the agent had read when it wrote the last of it. */
  #read?: ReadSoFar;
  /** The same for what was said beside calls. */
  #readBefore: ReadSoFar = new Map();
  #lineId?: string;
  #timer: unknown;
  #behind = false;

  constructor(
    private readonly services: Services,
    private readonly turn: Turn,
  ) {
    for (const { text, stays } of saidBefore(services, turn)) this.#keep(text, stays);
  }

  /** All that was written so far, as the chat shows it. */
  get shown(): string {
    if (this.#behind) this.#write();
    return this.#line()?.body ?? '';
  }

  append(delta: string): void {
    if (!this.#text && this.#said.length > 0) this.closeBeforeNewLines();
    this.#text += delta;
    this.#read = this.turn.steering.readSoFar();
    this.#behind = true;
    if (!this.#timer) this.#catchUp();
  }

  /** What was written last stood beside a call, or was a remark. */
  setAside(text: string, stays: Stays): void {
    this.#keep(text, stays);
    if (this.#read) this.#readBefore = this.#read;
    this.#text = '';
    this.#behind = false;
    guarded(this.services.log, 'streaming line not written', () => this.#write(), { runId: this.turn.runId });
  }

  /** The whole answer, with these closing words. */
  words(closing: string): string {
    const last = this.#aside?.stays ? this.#aside.text : '';
    return [...new Set([...this.#said, last, closing])].filter(Boolean).join('\n\n');
  }

  /** Words beside calls that may answer all that was asked. */
  get hasAnswer(): boolean {
    return this.words('') !== '' && coversAll(this.services, this.turn, this.#readBefore);
  }

  /** "Let me look", when nothing else was said. */
  get remark(): string {
    return this.#aside?.text ?? '';
  }

  /** The text so far was not the answer. */
  withdraw(): void {
    this.#stop();
    this.#remove();
  }

  /**
   * Ends the draft as an answer, which says what has written it. A line that came by a chat block says nothing of that: beside
   * colleagues, the page would take it for the answer of the model that somebody picked for another agent.
   */
  answer(chatId: string, ending: Omit<AgentLine, 'state' | 'meta'>): Message {
    const { modelName: model, effort, temperature, temperatureSent } = this.turn.activity;
    const meta = { model, effort, ...(temperatureSent && { temperature }) };
    return this.finish(chatId, { ...ending, state: 'final', meta });
  }

  /**
   * Ends the draft as this line. When others have written behind it, it is posted anew, as they may have read past it,
   * and says when it was begun: the page shows it there.
   */
  finish(chatId: string, ending: AgentLine & Pick<Message, 'state' | 'meta'>): Message {
    const { services, turn } = this;
    const agentId = turn.work.agent.id;
    const body = agentBody(services, turn.runId, services.secrets.redact(ending.body));
    const draft = this.#line();
    if (ending.state === 'final') noteReply(services, turn, chatId, this.#read);
    this.#stop();
    if (!draft || isOvertaken(services, draft)) {
      this.#remove();
      const meta = draft ? { ...ending.meta, begunAt: draft.createdAt } : ending.meta;
      return services.chats.postAgentMessage(chatId, agentId, turn.runId, { ...ending, meta, body });
    }
    const { state, files } = ending;
    const meta = { ...draft.meta, ...ending.meta };
    const line = { ...draft, body, state, meta, mentions: services.chats.mentionsOf(chatId, agentId, body) };
    services.chats.messageStore.update(line);
    publishLine(services, line, { deliver: state === 'final', event: 'message.updated', files });
    return line;
  }

  /**
   * What was said before somebody wrote is a line of its own, or their line would stand above its own answer. Says whether
   * there was any.
   */
  closeBeforeNewLines(): boolean {
    const { services, turn } = this;
    const draft = this.#line();
    if (!draft || !isOvertaken(services, draft)) return false;
    const body = this.#said.splice(0).join('\n\n');
    const close = () => this.answer(draft.conversationId, { body });
    const line = guarded(services.log, 'finished words not posted', close, { runId: turn.runId });
    if (line) ingestBlockTodos(services, line);
    return line !== undefined;
  }

  #keep(text: string, stays: Stays): void {
    const { blocks, rest } = parseChatBlocks(text, { final: true });
    this.#aside = undefined;
    if (!rest || (blocks.length > 0 && (this.hasAnswer || !isHeardBeside(this.services, this.turn, blocks)))) return;
    if (stays === 'always') this.#said.push(rest);
    else this.#aside = { text: rest, stays };
  }

  /** The first words show at once; those that follow wait for the end of a gap. */
  #catchUp(): void {
    this.#timer = undefined;
    if (!this.#behind) return;
    this.#behind = false;
    this.#timer = unrefTimers.set(() => this.#catchUp(), Math.max(writeGapMs, this.#text.length / charsPerGapMs));
    guarded(this.services.log, 'streaming line not written', () => this.#write(), { runId: this.turn.runId });
  }

  #write(): void {
    const { services, turn } = this;
    const chatId = awaitingChat(services, turn);
    const { blocks, open, rest } = parseChatBlocks(this.#text);
    const latest = open || blocks.length > 0 ? '' : rest.replace(unfinishedEnd, '');
    const written = [...this.#said, latest].filter(Boolean).join('\n\n');
    const body = agentBody(services, turn.runId, services.secrets.redactUnfinished(written)).trimEnd();
    const draft = this.#line();
    if (!chatId || !body || hasColleagues(services, chatId)) this.#remove();
    else if (!draft)
      this.#lineId = services.chats.postAgentMessage(chatId, turn.work.agent.id, turn.runId, {
        body,
        state: 'streaming',
      }).id;
    else if (draft.body !== body) {
      services.chats.messageStore.update({ ...draft, body });
      services.bus.emit('message.updated', { ...draft, body });
    }
  }

  #line(): Message | undefined {
    const line = this.#lineId ? this.services.chats.message(this.#lineId) : undefined;
    return line?.state === 'streaming' ? line : undefined;
  }

  #remove(): void {
    const line = this.#line();
    if (line) this.services.chats.removeMessage(line.id, systemId);
  }

  #stop(): void {
    unrefTimers.clear(this.#timer);
    this.#timer = undefined;
    this.#text = '';
  }
}

interface Said {
  text: string;
  stays: Stays;
}

/**
 * What the runs that were cut off said beside their calls. It left the chat with them, while the agent, who goes on from
 * there, takes it for heard.
 */
function saidBefore(services: Services, turn: Turn): Said[] {
  const { runs, chats } = services;
  const { work, unfinishedBefore } = turn;
  if (!isResumed(work) || unfinishedBefore.length === 0) return [];
  const lines = work.conversationId ? chats.messages(work.conversationId, { limit: 50 }) : [];
  // What the person stopped has left its words there.
  const isHeard = (id: string) =>
    lines.some(({ runId, state, body }) => runId === id && body && (state === 'stopped' || state === 'failed'));
  const wasCutOff = (id: string | undefined) => unfinishedBefore.some((run) => run.id === id);
  // A line shows neither blocks nor `<idle/>`. A later run that was cut off, too, may have said it along with its own words.
  const stands = (id: string, at: number, text: string) => {
    const { rest } = parseChatBlocks(text, { final: true });
    const isOf = (line: Message) => line.runId === id || (wasCutOff(line.runId) && line.createdAt >= at);
    return lines.some((line) => line.state === 'final' && isOf(line) && line.body.includes(rest));
  };
  return unfinishedBefore
    .toReversed()
    .filter(({ id, status }) => status !== 'done' && !isHeard(id))
    .flatMap(({ id }) => runs.items(id, { kinds: ['note'] }))
    .flatMap(({ runId, createdAt, data: { text, stays } }) => {
      const isSaid = stays === 'always' || stays === 'last';
      const isMissing =
        isSaid && !stands(runId, createdAt, asText(text)) && !hasAnsweredSince(services, turn, createdAt);
      return isMissing ? { text: asText(text), stays } : [];
    });
}

function isOvertaken({ chats }: Services, { conversationId, id, seq }: Message): boolean {
  return chats.messageStore.postedAfter(conversationId, id, seq);
}
