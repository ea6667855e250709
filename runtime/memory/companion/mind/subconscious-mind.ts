import { attempt } from '../../../../common/attempt.ts';
import { asObjects, asText, trimmed } from '../../../../common/json.ts';
import type { Agent } from '../../../../common/records/agent.ts';
import { oneLine } from '../../../../common/text/cut-text.ts';
import { languageName } from '../../../../common/text/language-name.ts';
import { nextRound } from '../../../../machine/next-round.ts';
import { answerObject } from '../../../models/helper-calls/answer-object.ts';
import { boundWords, type WordsBound } from '../../../models/helper-calls/bound-words.ts';
import type { ConversationOpener, LineAnswer } from '../../../models/helper-calls/text-conversation.ts';
import { besideTurns } from '../../../models/home/home-notes.ts';
import type { Services } from '../../../services.ts';
import { mindReach } from '../../finder/mind-reach.ts';
import { noteReader } from '../../finder/note-reader.ts';
import { keepThoughts, newestThoughts } from '../../thoughts.ts';
import { type BrowsedFolder, browseMemory } from '../../tools/browse-text.ts';
import { approvalBacked } from '../../words/approval-claims.ts';
import { subconsciousId } from '../author.ts';
import { maxHints, type SubconsciousHint } from '../hints.ts';
import { logQuietly } from '../quietly.ts';
import { headed, paragraphs, shownText } from '../texts.ts';
import { besideBrief } from './agent-brief.ts';
import { AgentMind } from './agent-mind.ts';
import { proposedEfforts, subconsciousAnswer } from './answer-format.ts';
import { keepNotes } from './keep-notes.ts';
import { lineText } from './line-text.ts';
import type { LookRequest, LookResult } from './look-request.ts';
import { mindPrompt } from './mind-prompt.ts';
import { folderLabel } from './note-line.ts';
import { cacheLife } from './prompt-cache.ts';

const maxMinds = 12;
const maxTokens = 48_000;
const recentLines = 5;
const mostFolderLines = 60;
const moreFolders = '(more folders: the word search shows what they hold when it fits)';
const mostFolderChars = 6000;
const mostFolderDepth = 2;
const mostTitles = 3;
/** One more tells that there are more, and one may be the companion's own thoughts. */
const mostFilesRead = mostTitles + 2;

const maxSkills = 60;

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
    const isWarm =
      mind.lines === 0 || Math.abs(this.services.clock.now() - mind.lastAt) <= cacheLife(this.services, mind.by).ms;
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

/** The folders that the agent reads and what each holds, the upper ones first. Those of chats are left out. */
async function memoryFolderLines(services: Services, agentId: string): Promise<string[]> {
  const reach = mindReach(services, agentId).folders;
  const queue = reach.filter((path) => path && !path.startsWith('chats/')).map((path) => ({ path, depth: 0 }));
  const visited = new Set<string>();
  const times = await services.knowledge.noteTimes().catch(() => undefined);
  const lines: string[] = [];
  let total = 0;
  for (const { path, depth } of queue) {
    if (lines.length >= mostFolderLines) return [...lines, moreFolders];
    // Each folder may hold thousands of notes.
    await nextRound();
    const view = visited.has(path)
      ? undefined
      : attempt(() => browseMemory(services, besideTurns(agentId), path, { limit: mostFilesRead }, times));
    visited.add(path);
    if (!view) continue;
    if (depth < mostFolderDepth) queue.push(...view.folders.map((folder) => ({ path: folder.path, depth: depth + 1 })));
    const text = folderText(services, view);
    if (!text && view.folders.length === 0) continue;
    const line = services.secrets.redact(`- ${folderLabel(agentId, path)}${text && ` – ${text}`}`);
    total += line.length;
    if (total > mostFolderChars) return [...lines, moreFolders];
    lines.push(line);
  }
  return lines;
}

function folderText(services: Services, { description, files }: BrowsedFolder): string {
  if (description) return shownText(services, description, 140);
  const titles = files.slice(0, mostTitles).map(({ title }) => shownText(services, title, 60));
  return files.length > 0 ? `newest: ${titles.join('; ')}${files.length > mostTitles ? ' …' : ''}` : '';
}

/** What opens a conversation. The skills get their numbers here. */
function mindSystemText(
  services: Services,
  mind: AgentMind,
  about: { agent: Agent; mode?: string },
  folders: readonly string[],
): string {
  const { id } = about.agent;
  const code = attempt(() => services.settings.get().profile.language);
  const language = code && languageName(code);
  const all = attempt(() => services.skills.list(id)) ?? [];
  const skills = all.slice(0, maxSkills).map(({ name, description }) => {
    const number = mind.show({ key: `skill:${name}`, open: `knowledge.open "${name}"` });
    return services.secrets.redact(`#${number} ${name} – ${shownText(services, description, 140)}`);
  });
  const left = all.length - skills.length;
  const more = left > 0 ? [`(${left} more: the word search shows them when they fit)`] : [];
  return paragraphs(
    mindPrompt,
    language &&
      `The person's language is ${language}, so my why and my pointers are in ${language}; a note keeps the language of the exchange.`,
    besideBrief(services, about),
    headed('# Where the memory it reads lies (folder – what it holds):', folders.join('\n') || '(nothing yet)'),
    headed(`# Its skills (${skills.length}):`, [...skills, ...more].join('\n') || '(none)'),
    // A value may have become a secret since the thought was kept.
    headed('# My newest kept thoughts:', services.secrets.redact(newestThoughts(services, id))),
  );
}

/** The pointers of an answer. One that claims an approval which its entry does not hold is dropped. */
function pickHints(services: Services, mind: AgentMind, given: unknown) {
  const hints: SubconsciousHint[] = [];
  const mayRead = noteReader(services, besideTurns(mind.agentId));
  let dropped = 0;
  for (const item of asObjects(given)) {
    if (hints.length >= maxHints) break;
    const entry = mind.entry(item.n);
    const line = shownText(services, asText(item.line), 198);
    if (!entry || !line || hints.some(({ id }) => id === entry.key)) continue;
    const note = entry.note ? services.knowledge.get(entry.note) : undefined;
    if (note && !mayRead(note)) continue;
    const version = note && (mind.shown.get(Number(item.n)) ?? note.recordedAt);
    if (approvalBacked(line, [note?.title, note?.description, note?.body].join('\n')))
      hints.push({ id: entry.key, line, open: entry.open, version });
    else dropped++;
  }
  return { hints, dropped };
}
