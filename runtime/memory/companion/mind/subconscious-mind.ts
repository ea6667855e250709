import { attempt } from '../../../../common/attempt.ts';
import { asText, trimmed } from '../../../../common/json.ts';
import { oneLine } from '../../../../common/text/cut-text.ts';
import { answerObject } from '../../../models/helper-calls/answer-object.ts';
import { boundWords, type WordsBound } from '../../../models/helper-calls/bound-words.ts';
import type { ConversationOpener, LineAnswer } from '../../../models/helper-calls/text-conversation.ts';
import type { Services } from '../../../services.ts';
import { mindReach } from '../../finder/mind-reach.ts';
import { keepThoughts } from '../../thoughts.ts';
import { subconsciousId } from '../author.ts';
import { logQuietly } from '../quietly.ts';
import { AgentMind } from './agent-mind.ts';
import { proposedEfforts, subconsciousAnswer } from './answer-format.ts';
import { keepNotes } from './keep-notes.ts';
import { lineText } from './line-text.ts';
import type { LookRequest, LookResult } from './look-request.ts';
import { memoryFolderLines } from './memory-folder-lines.ts';
import { mindSystemText } from './mind-system-text.ts';
import { pickHints } from './pick-hints.ts';
import { cacheLife } from './prompt-cache.ts';

const maxMinds = 12;
const maxTokens = 48_000;
const recentLines = 5;

/**
 * Holds one open conversation with the companion model for each agent, so that the provider's cache stays warm. Words that
 * only some models may read have a conversation of their own.
 */
export class SubconsciousMind {
  readonly #live = new Map<string, AgentMind>();
  #listeners?: (() => void)[];
  #heard = new Map<string, number>();
  /** Counts the times that everything was forgotten. */
  #era = 0;

  constructor(
    private readonly services: Services,
    private readonly opener: (agentId: string) => ConversationOpener | undefined,
  ) {}

  get size(): number {
    return this.#live.size;
  }

  /**
   * How far lines were heard, by whose companion it was and chat: that of an agent hears colleagues apart from all others. It is
   * another map once something was forgotten.
   */
  heard(): Map<string, number> {
    this.#listen();
    return this.#heard;
  }

  ready(agentId: string): boolean {
    return this.opener(agentId) !== undefined;
  }

  /** Sends one line and acts on the answer. After a failure it gives nothing, and the next look starts afresh. */
  async look(request: LookRequest): Promise<LookResult | undefined> {
    const { services } = this;
    const { agent, signal } = request;
    const bound = boundWords(services, agent.id);
    const key = mindKey(agent.id, bound);
    const open = this.opener(agent.id);
    if (!open || signal?.aborted) return undefined;
    const era = this.#era;
    let mind: AgentMind | undefined;
    try {
      this.#listen();
      const folders = this.#reusable(key) ? [] : await memoryFolderLines(services, agent.id);
      // The lines may name what was forgotten meanwhile.
      if (signal?.aborted || era !== this.#era) return undefined;
      const kept = this.#reusable(key);
      mind = kept ?? this.#openMind(open, bound, request, folders);
      const place = `${key} ${request.conversationId}`;
      const line = await lineText(services, mind, request, this.#heard.get(place));
      if (!mind.chat) throw new Error('the mind has no conversation');
      const said = await mind.chat.say({ input: line.source, signal });
      // An answer from before a forgetting could bring the forgotten words back.
      if (signal?.aborted || era !== this.#era) return undefined;

      mind.lastAt = services.clock.now();
      mind.lines++;
      mind.by = said.by;
      mind.tokens = said.usage?.inputTokens || mind.tokens + Math.ceil(line.source.length / 4);
      mind.recent = [...mind.recent, line].slice(-recentLines);
      const applied = await applyAnswer(services, mind, request, said);
      // What was refused is given again, in the next conversation too.
      if (request.conversationId && mind.refused.length === 0 && era === this.#era)
        this.#heard.set(place, mind.seen.get(request.conversationId) ?? 0);
      return { ...applied, by: said.by, usage: said.usage, fresh: !kept };
    } catch (error) {
      if (mind) this.#drop(mind);
      return logQuietly(services.log, 'subconscious mind line failed', { agentId: agent.id })(error);
    }
  }

  forgetAll(): void {
    this.#era++;
    this.#heard = new Map();
    for (const mind of this.#live.values()) this.#drop(mind);
  }

  close(): void {
    this.forgetAll();
    for (const stop of this.#listeners ?? []) stop();
    this.#listeners = undefined;
  }

  #reusable(key: string): AgentMind | undefined {
    const mind = this.#live.get(key);
    if (!mind) return undefined;
    const isWarm = mind.lines === 0 || this.services.clock.now() - mind.lastAt <= cacheLife(this.services, mind.by).ms;
    if (isWarm && mind.tokens < maxTokens) return mind;
    this.#drop(mind);
    return undefined;
  }

  /** Nothing here waits, so that two looks cannot open two conversations for one agent. */
  #openMind(open: ConversationOpener, bound: WordsBound, request: LookRequest, folders: readonly string[]): AgentMind {
    const { services } = this;
    const agentId = request.agent.id;
    const mind = new AgentMind(agentId, mindReach(services, agentId).folders, services.clock.now(), bound);
    mind.chat = open({
      purpose: subconsciousId,
      label: subconsciousId,
      system: mindSystemText(services, mind, request, folders),
      effort: 'low',
      schema: subconsciousAnswer,
      bound,
      history: { lines: 200, chars: 200_000 },
    });
    mind.chat.open();
    this.#live.set(mindKey(agentId, bound), mind);
    const newestFirst = [...this.#live.values()].reverse().sort((a, b) => b.lastAt - a.lastAt);
    for (const old of newestFirst.slice(maxMinds)) this.#drop(old);
    return mind;
  }

  #drop(mind: AgentMind): void {
    const key = mindKey(mind.agentId, mind.bound);
    if (this.#live.get(key) === mind) this.#live.delete(key);
    attempt(() => mind.chat?.close());
  }

  #listen(): void {
    const { services } = this;
    this.#listeners ??= [
      services.bus.on('knowledge.upserted', (item) => {
        for (const mind of this.#live.values()) mind.noteWritten(services, item);
      }),
      services.bus.on('knowledge.removed', ({ ids }) => {
        for (const mind of this.#live.values()) for (const id of ids) mind.noteRemoved(id);
      }),
      services.bus.on('ids.moved', () => this.forgetAll()),
    ];
  }
}

function mindKey(agentId: string, bound: WordsBound): string {
  return [agentId, ...Object.values(bound)].join(' ');
}

async function applyAnswer(services: Services, mind: AgentMind, request: LookRequest, said: LineAnswer) {
  const answer = answerObject(said);
  if (!answer) throw new Error('the answer was no JSON object');
  const { kept, dropped, hints } = await keepNotes(services, mind, request, answer.keep);
  const picked = pickHints(services, mind, answer.hints);
  attempt(() => keepThoughts(services, request.agent, asText(answer.thought)));
  const effort = proposedEfforts.find((level) => level === trimmed(answer.effort).toLowerCase());
  const why = oneLine(trimmed(answer.why) || asText(answer.hardest));
  return {
    effort: effort && { effort, why },
    hints: [...hints, ...picked.hints],
    kept,
    dropped: dropped + picked.dropped,
  };
}
