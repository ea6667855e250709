import type { Clock } from '../../../../common/time/clock.ts';
import type { Timers } from '../../../../common/time/timers.ts';
import type { LiveCall } from '../live-call.ts';

/** A line that an agent wrote for the call. */
export interface Post {
  text: string;
  by: string;
  at: number;
  /** It was said, cut after it was begun, or is not wanted any more. */
  isOver: boolean;
  timesSaid: number;
}

/** Nobody hears a voice stop at once. */
const mutedMs = 500;
const longestWaitMs = 5000;
/** A person who spoke over that much of a line has heard it. */
const heardMs = 1000;

/** What a person in a call may expect, whatever happens. */
export class CallRules {
  readonly faults = new Set<string>();
  isStopped = false;
  #posts: Post[] = [];
  #asked: { agentId: string; isAnswered: boolean }[] = [];
  readonly #speaking = new Map<string, number>();
  #silentSince = 0;
  readonly #came = new Set<string>();
  #personSpeaks = false;

  constructor(
    private readonly clock: Clock,
    private readonly call: LiveCall,
    private readonly say: (line: string) => void,
  ) {}

  get personSpeaks(): boolean {
    return this.#personSpeaks;
  }

  set personSpeaks(speaks: boolean) {
    this.#personSpeaks = speaks;
    this.#silentSince = this.clock.now();
  }

  broken(rule: string): void {
    if (!this.faults.has(rule)) this.say(`!! ${rule}`);
    this.faults.add(rule);
  }

  ask(agentIds: readonly string[]): void {
    const present = agentIds.filter((id) => this.call.agent(id)?.role !== 'out');
    this.#asked.push(...present.map((agentId) => ({ agentId, isAnswered: false })));
  }

  post(by: string): Post {
    const isOver = this.call.agent(by)?.role !== 'in';
    const post = { text: `line ${this.#posts.length} of ${by}`, by, at: this.clock.now(), isOver, timesSaid: 0 };
    this.say(post.text);
    this.#posts.push(post);
    return post;
  }

  /** Its work failed, or it left: nobody waits for its answer. */
  excuse(agentId: string): void {
    for (const post of this.#posts) if (post.by === agentId) post.isOver = true;
    this.#answered(agentId);
  }

  stop(): void {
    this.isStopped = true;
    for (const post of this.#posts) post.isOver = true;
    for (const asked of this.#asked) asked.isAnswered = true;
  }

  silentAfter(timers: Timers): void {
    timers.set(() => {
      if (this.personSpeaks && this.#speaking.size > 0) this.broken('talks on over the person');
    }, mutedMs);
  }

  began(key: string, lines: readonly string[], isReply: boolean): void {
    const posts = this.#postsOf(lines);
    const { speaking } = this.call.speakingOrder;
    this.say(`${key || 'main'} voice speaks for ${speaking}: ${isReply ? 'a reply' : lines}`);
    if (this.personSpeaks) this.broken('begins while the person speaks');
    if (this.#speaking.size > 0) this.broken('two speak at a time');
    if (this.isStopped && !isReply) this.broken('speaks after "stop"');
    if (posts.some(({ by }) => by !== speaking)) this.broken('speaks in the name of another');
    if (posts.some(({ timesSaid }) => timesSaid > 0)) this.broken('says a line twice');
    this.#speaking.set(key, this.clock.now());
  }

  ended(key: string, lines: readonly string[], isWhole: boolean): void {
    const began = this.#speaking.get(key);
    this.#speaking.delete(key);
    this.#silentSince = this.clock.now();
    // It was silenced before anybody heard it.
    if (began === undefined) return;
    for (const post of this.#postsOf(lines)) {
      if (!isWhole && this.clock.now() - began < heardMs) continue;
      post.isOver = true;
      post.timesSaid++;
      this.#answered(post.by);
    }
  }

  /** Every half second. */
  look(): void {
    for (const { agentId, role, by, since } of this.call.state.agents) {
      // Whoever was brought in has something to say.
      const came = `${agentId} at ${since}`;
      if (role === 'in' && by === 'gate' && !this.isStopped && !this.#came.has(came)) this.ask([agentId]);
      this.#came.add(came);
    }
    const now = this.clock.now();
    if (this.#speaking.size > 0 || this.personSpeaks || !this.call.voices.has('')) this.#silentSince = now;
    const waitsSince = (at: number) => now - Math.max(at, this.#silentSince) > longestWaitMs;
    if (this.#posts.some((post) => !post.isOver && waitsSince(post.at)))
      this.broken('a line waits over 5 s in silence');
    const { floor } = this.call.state;
    const first = floor?.queue[0];
    const mayBeNext = first && (floor.aiChain < 3 || first.why !== 'bid');
    if (mayBeNext && waitsSince(Math.max(first.at, floor.next?.at ?? 0))) this.broken('the floor stands still for 5 s');
  }

  atEnd(): void {
    const { floor, agents } = this.call.state;
    for (const { agentId, isAnswered } of this.#asked) {
      if (!isAnswered && this.call.agent(agentId)?.role !== 'out') this.broken('asked, and never answers');
    }
    if (this.call.person.hasWord) this.broken('the person has the word for ever');
    if (agents.some(({ speaking }) => speaking)) this.broken('marked as speaking for ever');
    if (floor?.next || floor?.queue.length) this.broken('somebody stands in line for ever');
  }

  #postsOf(lines: readonly string[]): Post[] {
    return this.#posts.filter(({ text }) => lines.includes(text));
  }

  #answered(agentId: string): void {
    for (const asked of this.#asked) if (asked.agentId === agentId) asked.isAnswered = true;
  }
}
