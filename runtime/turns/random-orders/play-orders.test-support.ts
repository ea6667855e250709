import { appendFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { type ErrorData, OstrelError } from '../../../common/errors.ts';
import { humanId } from '../../../common/ids.ts';
import { asObject } from '../../../common/json.ts';
import type { Message } from '../../../common/records/message.ts';
import type { Task, TaskView } from '../../../common/records/task.ts';
import { hourMs, minuteMs, secondMs } from '../../../common/time/durations.ts';
import { callers } from '../../../tests/support/call-method.ts';
import type { MemoryLog } from '../../../tests/support/memory-log.ts';
import { randomNumbers } from '../../../tests/support/random-numbers.ts';
import type { EngineRequest, EngineResult } from '../../engines/contract/engine-request.ts';
import { CompanyOfMembers } from '../../sync/members/company-of-members.test-support.ts';
import type { ToolRun } from '../../tools/tool-context.ts';
import { resultText } from '../../tools/tool-result.ts';
import { colleaguesBehind } from '../../visibility/colleague-turn.ts';
import { type Name, names, notOrdered, orderWords, Reading, type Steered } from './agents-mind.test-support.ts';
import { WorkingPc, type World } from './working-pc.test-support.ts';

interface Order {
  item: string;
  to: Name;
  /** Who may order it in the end. */
  by: Name;
  isAnns: boolean;
  chatId?: string;
  messageId?: string;
  taskId?: string;
  kind: keyof typeof orderWords;
  isStopped?: boolean;
  /** Asked about it after the Stop, the owner said yes. */
  isWantedAgain?: boolean;
  /** Where the owner stopped it, or said no to the step. */
  endedAt?: WorkingPc;
  isUnsure?: boolean;
  isDeclined?: boolean;
  times: number;
  /** The PC where it was ordered. */
  at?: WorkingPc;
}

interface RunningTurn {
  pc: WorkingPc;
  reading: Reading;
  go(how?: Partial<EngineResult>): void;
}

const unreachable: ErrorData = { code: 'unavailable', message: 'The provider cannot be reached.' };
const failures: ErrorData[] = [
  { code: 'unavailable', message: 'The provider is overloaded. Retry later.' },
  { code: 'internal', message: 'The model request failed (HTTP 500).' },
  { code: 'rate_limited', message: 'The usage limit of this account was reached.' },
  { code: 'timeout', message: 'The model was quiet for 10 min, so the attempt was cut.', details: { quietMs: 1 } },
  { code: 'forbidden', message: 'Your credit balance is too low.' },
  { code: 'bad_request', message: 'The prompt is too long for the context window of this model.' },
];

/** One company, and what its people and the world do to it. */
export class OrdersPlay implements World {
  readonly story: string[] = [];
  readonly faults = new Set<string>();
  readonly #orders = new Map<string, Order>();
  readonly #turns = new Set<RunningTurn>();
  /** By run, as long as its model works. */
  readonly #readings = new Map<string, Reading>();
  /** By agent, people and chat: what its last turn there was at when it ended before its time, and is to be tried again. */
  readonly #broken = new Map<string, Reading>();
  /** By item: the runs whose agent could read of it. */
  readonly #readBy = new Map<string, Set<string>>();
  /** By agent and item: the turn that was through with the line which asks for it. */
  readonly #seenTo = new Map<string, { pc: WorkingPc; runId: string }>();
  readonly #random: (below: number) => number;
  #company!: CompanyOfMembers;
  #home!: WorkingPc;
  #office!: WorkingPc;
  #anns!: WorkingPc;
  #ann = '';
  #agents!: Record<Name, string>;
  #chats: string[] = [];

  private constructor(readonly seed: number) {
    this.#random = randomNumbers(seed * 7919);
  }

  static async play(seed: number): Promise<string | undefined> {
    const play = new OrdersPlay(seed);
    await play.#begin();
    for (let step = 0; step < 40; step++) await play.#step();
    await play.#end();
    // A long run shows how far it is, and what failed, only once it is through.
    const { READ_INTO } = process.env;
    if (READ_INTO) appendFileSync(join(READ_INTO, 'played'), `${seed}\n`);
    if (play.faults.size === 0) return undefined;
    const story = `${[...play.faults].join('\n')}\n\n${play.story.join('\n')}`;
    if (READ_INTO) writeFileSync(join(READ_INTO, `company-${seed}`), story);
    return story;
  }

  get #pcs(): WorkingPc[] {
    return [this.#home, this.#office, this.#anns];
  }

  #pick<Item>(items: readonly Item[]): Item {
    return items[this.#random(items.length)] as Item;
  }

  #tell(text: string): void {
    const at = new Date(this.#company.clock.now()).toISOString().slice(11, 19);
    this.story.push(`${at} ${text}`);
  }

  #fault(text: string): void {
    this.faults.add(text);
    this.#tell(`!! ${text}`);
  }

  async #begin(): Promise<void> {
    const { company, ann, ...played } = await CompanyOfMembers.start();
    this.#company = company;
    this.#ann = ann;
    [this.#home, this.#office, this.#anns] = [played.home, played.office, played.anns].map(
      (pc) => new WorkingPc(pc, company, this),
    ) as [WorkingPc, WorkingPc, WorkingPc];
    for (const pc of this.#pcs) await pc.start();
    const { agents, chats } = this.#home.services;
    const hire = (name: Name) => agents.create({ name, createdBy: humanId }).id;
    this.#agents = { Ben: hire('Ben'), Ida: hire('Ida'), Theo: hire('Theo') };
    const { Ben, Ida, Theo } = this.#agents;
    const chat = (title: string, agentIds: string[]) => chats.create({ title, agentIds, createdBy: humanId }).id;
    this.#chats = [chat('Launch', [Ben, Ida]), chat('Trip', [Ben]), chat('Office', [Ida, Theo])];
    chats.setMembers(this.#chats[0] ?? '', { add: [ann] }, humanId);
    await this.#meet();
  }

  async #meet(): Promise<void> {
    for (const pc of this.#pcs) {
      pc.wake();
      pc.hasNetwork = true;
    }
    await this.#company.meet(...this.#pcs.map(({ played }) => played));
    this.#look();
    await this.#company.settle(200);
  }

  #look(): void {
    for (const pc of this.#pcs) pc.look();
  }

  async #pass(ms: number): Promise<void> {
    const awakeMs = Math.min(ms, 2 * secondMs);
    this.#company.clock.advance(ms - awakeMs);
    await this.#company.timers.pass(awakeMs);
    this.#look();
    await this.#company.settle(200);
  }

  // The models and the shop

  async think(pc: WorkingPc, request: EngineRequest): Promise<EngineResult> {
    if (request.agentId === 'system') return { text: 'no', stop: 'done' };
    const name = names.find((one) => this.#agents[one] === request.agentId);
    if (!name) return { text: 'All right. <idle/>', stop: 'done' };
    const reading = new Reading(name, request);
    const { runId } = request;
    this.#tell(`  ${pc.name}: ${name} begins ${runId}`);
    const { READ_INTO } = process.env;
    if (READ_INTO) writeFileSync(join(READ_INTO, runId), `${reading.past}\n=== New:\n${reading.input}`);
    this.#readings.set(runId, reading);
    for (const item of reading.asked) {
      const { pc: there, runId: earlier = '' } = this.#seenTo.get(`${name} ${item}`) ?? {};
      const isDone = there?.services.db.isOpen && there.services.runs.get(earlier)?.status === 'done';
      if (isDone && this.#hears(pc, there)) this.#fault(`${name} is given the line of ${item} again, which is done`);
    }
    this.#broken.set(this.#placeOf(pc, reading), reading);
    try {
      return await this.#work(pc, reading);
    } finally {
      this.#readings.delete(runId);
    }
  }

  #hears(pc: WorkingPc, other: WorkingPc): boolean {
    return pc === other || pc.services.sync.links.steady(other.played.id);
  }

  #placeOf(pc: WorkingPc, { request }: Reading): string {
    const { agentId, runId } = request;
    return `${agentId} ${colleaguesBehind(pc.services, runId)} ${pc.services.runs.get(runId)?.conversationId}`;
  }

  async #work(pc: WorkingPc, reading: Reading): Promise<EngineResult> {
    const { name, request } = reading;
    const texts: string[] = [];
    for (let calls = 1; ; calls++) {
      const how = await this.#turnTo(pc, reading);
      const ended = this.#endOf(pc, reading, how);
      if (ended) return ended;
      reading.hear();
      const act = reading.next();
      if ('says' in act) {
        request.onEvent({ type: 'text', delta: `${texts.length > 0 ? '\n\n' : ''}${act.says}` });
        request.onStep?.(act.says);
        texts.push(act.says);
        reading.says(act.says);
        this.#tell(`  ${name} says: ${act.says}`);
        const last = this.#endOf(pc, reading, await this.#turnTo(pc, reading));
        if (last) return last;
        if (!reading.mustGoOn) {
          for (const item of reading.asked) this.#seenTo.set(`${name} ${item}`, { pc, runId: request.runId });
          return { text: texts.join('\n\n'), stop: 'done' };
        }
        request.onEvent({ type: 'answered' });
        continue;
      }
      const callId = `c${calls}`;
      request.onStep?.('');
      request.onEvent({ type: 'tool_start', callId, name: act.tool, args: act.args, own: false });
      const result = await request.callTool(act.tool, act.args, callId);
      request.onEvent({ type: 'tool_end', callId, ok: !result.isError });
      reading.answered(act.tool, act.args, resultText(result));
      this.#tell(`  ${name} ${act.tool} ${JSON.stringify(act.args)}: ${resultText(result).slice(0, 200)}`);
    }
  }

  #endOf(pc: WorkingPc, reading: Reading, how: Partial<EngineResult>): EngineResult | Promise<never> | undefined {
    const { name, request } = reading;
    if (pc.isDead) return new Promise(() => {});
    if (request.signal.aborted) {
      const isStopped = (request.signal.reason as OstrelError | undefined)?.details?.stopKind === 'human';
      this.#tell(`  ${name} is ${isStopped ? 'stopped' : 'cut off'}`);
      if (isStopped) this.#noteStop(reading, pc);
      return { text: '', stop: 'interrupted' };
    }
    if (how.error) this.#tell(`  ${name} fails: ${how.error.message}`);
    else this.#broken.delete(this.#placeOf(pc, reading));
    return how.stop && { text: '', stop: how.stop, ...how };
  }

  /** Until the play lets it go on, or somebody stops it. */
  #turnTo(pc: WorkingPc, reading: Reading): Promise<Partial<EngineResult>> {
    return new Promise((resolve) => {
      const go = (how: Partial<EngineResult> = {}) => {
        if (pc.isAsleep) return;
        this.#turns.delete(turn);
        resolve(pc.hasNetwork ? how : { stop: 'error', error: unreachable });
      };
      const turn = { pc, reading, go };
      this.#turns.add(turn);
      this.#noteRead(reading);
      if (reading.request.signal.aborted) go();
      reading.request.signal.addEventListener('abort', () => go());
    });
  }

  #noteRead({ input, request }: Reading): void {
    for (const [item] of input.matchAll(/\bo\d+\b/g)) {
      const runs = this.#readBy.get(item) ?? new Set();
      this.#readBy.set(item, runs.add(request.runId));
    }
  }

  /** What came in while the turn ran gets one of its own. */
  #noteStop(reading: Reading, pc: WorkingPc): void {
    const { name, request } = reading;
    const given = request.input.map((item) => ('text' in item ? item.text : '')).join('\n');
    const input = reading.withoutTakenBack(given);
    // A part is stopped, too, when its agent moves, which then takes the work up itself.
    if (input.includes('My part #')) return;
    // Nor has the person stopped what somebody else has now.
    if (reading.isTaken) return;
    // Whoever was let go may take their work up again once they are back.
    if (pc.services.agents.get(request.agentId)?.archivedAt !== undefined) return;
    for (const order of this.#orders.values()) {
      const isAbout = new RegExp(`\\b${name}, .*\\b${order.item}\\b`).test(input) || reading.hasYes(order.item);
      if (isAbout && order.times === 0 && !reading.hasPassedOn(order.item))
        Object.assign(order, { isStopped: true, isWantedAgain: false, endedAt: pc });
    }
  }

  steer(runId: string, steered: Steered): boolean {
    const reading = this.#readings.get(runId);
    reading?.steer(steered);
    if (reading) this.#tell(`  ${reading.name} hears: ${steered.text}`);
    return reading !== undefined;
  }

  recall(taken: () => void): boolean {
    return [...this.#readings.values()].some((reading) => reading.recall(taken));
  }

  find(item: string): string {
    return this.#orders.get(item)?.times ? `${item} is on its way.` : `Nobody has ordered ${item}.`;
  }

  ship(pc: WorkingPc, item: string, { agent, runId }: ToolRun): void {
    const order = this.#orders.get(item);
    if (!order) {
      this.#fault(`${agent.name} orders ${item}, which nobody asked for`);
      return;
    }
    // Two PCs that cannot see each other may both be at it.
    if (++order.times > 1 && (!order.at || this.#hears(pc, order.at)))
      this.#fault(`${item} is ordered ${order.times} times`);
    order.at = pc;
    if (order.by !== agent.name) this.#fault(`${agent.name} orders ${item} in the place of ${order.by}`);
    const isEnded = !order.endedAt || this.#hears(pc, order.endedAt);
    if (order.isStopped && !order.isWantedAgain && isEnded) this.#fault(`${item} is ordered after its Stop`);
    if (order.isDeclined && isEnded) this.#fault(`${item} is ordered, to which the owner had said no`);
    const line = order.messageId ? pc.services.chats.message(order.messageId) : undefined;
    if (order.messageId && order.kind === 'itself' && !line?.body.includes(`${item}.`))
      this.#fault(`${item} is ordered, which its line no longer says`);
    if (pc.services.workStop.stopped) this.#fault(`${item} is ordered while all work is stopped`);
    const isAnns = colleaguesBehind(pc.services, runId).includes(this.#ann);
    if (!order.isAnns && isAnns) this.#fault(`${item} is ordered for Ann, and the owner asked for it`);
    if (order.isAnns && !isAnns) this.#fault(`${item} is ordered for the owner, and Ann asked for it`);
  }

  // What people and the world do

  async #step(): Promise<void> {
    const name = this.#pick(bag);
    const pc = this.#pick([this.#home, this.#home, this.#office]);
    this.#tell(`${name} (${pc.name})`);
    const before = this.#orders.size;
    try {
      await this.#moves[name]?.(pc);
    } catch (error) {
      if (!(error instanceof OstrelError)) throw error;
      this.#tell(`  (${error.message})`);
      // Whoever gave it has read that.
      for (const order of [...this.#orders.values()].slice(before)) order.isUnsure = true;
    }
    await this.#company.settle(this.#pick([100, 300, 1000]));
  }

  #newOrder(isAnns: boolean, from: readonly Name[]): { order: Order; words: string } {
    const item = `o${this.#orders.size + 1}`;
    const to = this.#pick(from);
    const kind = this.#pick(['itself', 'itself', 'itself', 'post', 'post', 'hand', 'split', 'ask'] as const);
    const other = this.#pick(names.filter((name) => name !== to));
    const by = kind === 'hand' ? other : to;
    const order: Order = { item, to, kind, by, isAnns, times: 0 };
    this.#orders.set(item, order);
    return { order, words: orderWords[kind](to, item, other) };
  }

  /** Nobody writes to an agent that is gone. */
  #working(): Name[] {
    const { agents } = (this.#home.isDead ? this.#office : this.#home).services;
    return this.#home.isDead && this.#office.isDead
      ? []
      : names.filter((name) => agents.get(this.#agents[name])?.archivedAt === undefined);
  }

  /** As a person does who gets no answer: the page sends it again, with the same id. */
  async #ask(pc: WorkingPc, method: string, params: object, scope = callers.window as never): Promise<unknown> {
    let answer: unknown;
    let isOver = false;
    const take = (given: unknown) => {
      answer = given;
      isOver = true;
    };
    void pc.ask(method, params, scope).then(take, take);
    while (!isOver && !pc.isDead) await this.#company.settle(100);
    if (!pc.isDead) {
      if (answer instanceof Error) throw answer;
      return answer;
    }
    await pc.restart();
    await this.#meet();
    return pc.ask(method, params, scope);
  }

  async #write(pc: WorkingPc, isAnns = false): Promise<void> {
    const chatId = isAnns ? (this.#chats[0] ?? '') : this.#pick(this.#chats);
    const members = this.#home.isDead ? [] : this.#home.services.chats.members(chatId);
    const there = this.#working().filter((name) => members.some(({ memberId }) => memberId === this.#agents[name]));
    if (there.length === 0) return;
    const { order, words } = this.#newOrder(isAnns, there);
    this.#tell(`  "${words}"`);
    const line = { conversationId: chatId, body: words, mentions: [this.#agents[order.to]], clientId: order.item };
    const sent = asObject(await this.#ask(pc, 'messages.send', line));
    Object.assign(order, { chatId, messageId: String(sent.id) });
  }

  readonly #moves: Record<string, (pc: WorkingPc) => unknown> = {
    writes: (pc) => this.#write(pc),
    'Ann writes': () => this.#write(this.#anns, true),
    'gives a task': async (pc) => {
      const there = this.#working();
      if (there.length === 0) return;
      const { order, words } = this.#newOrder(false, there);
      this.#tell(`  "${words}"`);
      const task = { title: words, to: this.#agents[order.to], clientId: order.item };
      order.taskId = String(asObject(await this.#ask(pc, 'tasks.create', task)).id);
    },
    'comments on a task': async (pc) => {
      if (this.#home.isDead) return;
      const { repo } = this.#home.services.tasks;
      const isTheirs = ({ taskId, to }: Order) =>
        taskId !== undefined && this.#working().includes(to) && repo.get(taskId)?.assigneeId === this.#agents[to];
      const about = this.#pick([...this.#orders.values()].filter(isTheirs));
      if (!about) return;
      // Its paused task goes on with that.
      const isPaused = repo.get(about.taskId ?? '')?.waitingOn?.on === 'paused';
      const { id } = asObject(await this.#ask(pc, 'chats.thread', { taskId: about.taskId }));
      if (isPaused) about.isStopped = false;
      const { order, words } = this.#newOrder(false, [about.to]);
      this.#tell(`  "${words}"`);
      const line = { conversationId: id, body: words, clientId: order.item };
      const sent = asObject(await this.#ask(pc, 'messages.send', line));
      Object.assign(order, { chatId: id, messageId: String(sent.id) });
    },
    'plans a line': async (pc) => {
      const chatId = this.#chats[1] ?? '';
      if (pc.isDead) return;
      const { order, words } = this.#newOrder(false, ['Ben']);
      this.#tell(`  "${words}"`);
      const at = this.#company.clock.now() + (1 + this.#random(5)) * minuteMs;
      await pc.ask('messages.schedule', { conversationId: chatId, body: words, spec: { at } }).catch(() => {});
      order.chatId = chatId;
      // Its person sees no plan there, or does.
      order.isUnsure = pc.isDead;
    },
    'agents work': async () => {
      for (let n = this.#random(6); n >= 0; n--) {
        for (const turn of this.#turns) if (this.#random(3) > 0) turn.go();
        await this.#company.settle(100);
      }
    },
    'a model fails': () => {
      const turn = this.#pick([...this.#turns]);
      turn?.go({ stop: 'error', error: this.#pick(failures) });
    },
    'time passes': () => this.#pass(this.#pick([10 * secondMs, minuteMs, 10 * minuteMs])),
    'is killed': async (pc) => {
      if (this.#random(3) === 0) pc.kill();
      else pc.killAfter(1 + this.#random(40));
      for (const turn of this.#turns) if (turn.pc.isDead) this.#turns.delete(turn);
    },
    'starts again': () => this.#restart(),
    'two PCs lose each other': () => {
      const [a, b] = this.#pick([
        [this.#home, this.#office],
        [this.#home, this.#anns],
      ]) as [WorkingPc, WorkingPc];
      if (a.isDead || b.isDead) return;
      if (this.#random(2) === 0) a.played.cut(b.played);
      else a.played.cutAfter(1 + this.#random(40), b.played);
    },
    'two PCs meet for a moment': async () => {
      const [a, b] = [this.#home, this.#pick([this.#office, this.#anns])];
      if ([a, b].some((pc) => pc.isDead || pc.isAsleep || !pc.hasNetwork)) return;
      a.played.reach(b.played);
      a.played.cutAfter(1 + this.#random(60), b.played);
    },
    'is closed': (pc) => pc.sleep(),
    'is opened': (pc) => pc.wake(),
    'loses its network': (pc) => {
      if (pc.isDead) return;
      pc.played.loseAll();
      pc.hasNetwork = false;
    },
    'all meet': () => this.#restart(),
    'presses Stop': async (pc) => {
      const conversationId = this.#pick(this.#chats);
      const isBegun = ([place]: [string, Reading]) => place.endsWith(` ${conversationId}`);
      const begun = [...this.#broken].filter(isBegun).map(([, reading]) => reading);
      await this.#ask(pc, 'messages.stop', { conversationId });
      // A PC that is away works on until it is back.
      const [home, office] = [this.#home, this.#office];
      if (home.isDead || office.isDead || home.played.offline.has(office.played.id)) return;
      for (const reading of begun) this.#noteStop(reading, pc);
    },
    'stops all work': (pc) => this.#ask(pc, 'work.stop', {}),
    resumes: (pc) => this.#ask(pc, 'work.resume', {}),
    'edits a line': async (pc) => {
      const order = this.#pick(
        [...this.#orders.values()].filter(({ messageId, kind }) => messageId && kind === 'itself'),
      );
      if (!order || order.isAnns) return;
      const item = `o${this.#orders.size + 1}`;
      const body = orderWords.itself(order.to, item);
      this.#tell(`  ${order.item}: "${body}"`);
      // Of a line that it has dealt with, an agent only hears that it was edited.
      this.#orders.set(item, { ...order, item, times: 0, isStopped: false, isUnsure: true });
      await this.#ask(pc, 'messages.edit', { id: order.messageId, body });
    },
    'deletes a line': async (pc) => {
      const order = this.#pick([...this.#orders.values()].filter(({ messageId }) => messageId));
      if (!order || order.isAnns) return;
      this.#tell(`  ${order.item}`);
      await this.#ask(pc, 'messages.delete', { id: order.messageId });
    },
    'archives a chat': (pc) => this.#ask(pc, 'chats.archive', { id: this.#pick(this.#chats) }),
    'moves an agent': async (pc) => {
      const [name, to] = [this.#pick(names), this.#pick([this.#home, this.#office])];
      this.#tell(`  ${name} to ${to.name}`);
      await this.#ask(pc, 'agents.update', { id: this.#agents[name], patch: { deviceId: to.played.id } });
    },
    'pauses an agent': async (pc) => {
      const [name, status] = [this.#pick(names), this.#pick(['paused', 'idle'])];
      this.#tell(`  ${name} ${status}`);
      await this.#ask(pc, 'agents.update', { id: this.#agents[name], patch: { status } });
    },
    'answers what agents ask': (pc) => this.#answer(pc),
    'takes an answer back': async (pc) => {
      if (pc.isDead) return;
      const itemOf = ({ title }: Task) => /^Shall I order (o\d+)\?$/.exec(title)?.[1] ?? '';
      const todo = this.#pick(pc.services.tasks.repo.list({ status: ['done'] }).filter(itemOf));
      const order = todo && this.#orders.get(itemOf(todo));
      if (!order) return;
      this.#tell(`  ${order.item}`);
      await this.#ask(pc, 'tasks.undo', { id: todo.id });
      Object.assign(order, { isDeclined: order.times === 0, endedAt: pc });
    },
    'goes into Secure mode, or out': async (pc) => {
      const mode = this.#pick(['secure', 'secure', 'trust']);
      this.#tell(`  ${mode}`);
      await this.#ask(pc, 'settings.update', { security: { mode } });
    },
    'answers a question about a step': () => this.#answerStep(this.#pick(['once', 'once', 'decline'])),
    'answers it twice': async () => {
      const [question] = this.#questions();
      await this.#answerStep('once', question);
      await this.#answerStep('decline', question);
    },
    'lets a question wait': () => {
      for (const { services, isDead } of this.#pcs)
        for (const runId of isDead ? [] : this.#readings.keys()) services.security.endWaits(runId);
    },
    'lets an agent go': async (pc) => {
      const [name, other] = [this.#pick(this.#working()), this.#pick(this.#working())];
      if (!name || !other) return;
      const successorId = other === name ? undefined : this.#agents[other];
      this.#tell(`  ${name}${successorId ? `, for ${other}` : ''}`);
      await this.#ask(pc, 'agents.archive', { id: this.#agents[name], successorId });
    },
    'takes an agent back': async (pc) => {
      const gone = names.find((name) => !this.#working().includes(name));
      if (gone) await this.#ask(pc, 'agents.restore', { id: this.#agents[gone] });
    },
    'the budget runs out': () => {
      const error = { code: 'rate_limited', message: 'The usage limit of this account was reached.' } as const;
      this.#pick([...this.#turns])?.go({ stop: 'error', error: { ...error, retryAfterMs: hourMs } });
    },
    'the account goes, or comes back': async (pc) => {
      if (pc.isDead) return;
      const [account] = pc.services.accounts.list();
      if (!account) return pc.addAccount();
      if (this.#random(3) === 0) return this.#ask(pc, 'accounts.remove', { id: account.id });
      await this.#ask(pc, 'accounts.update', { id: account.id, enabled: !account.enabled });
    },
  };

  /** The steps about which the gates of these PCs ask. */
  #questions() {
    return this.#pcs
      .filter(({ isDead }) => !isDead)
      .flatMap((asks) => asks.services.security.requests().map(({ id, summary }) => ({ asks, id, summary })));
  }

  /** At the PC that asks: the way of an answer from another one is not played here. */
  async #answerStep(answer: string, question = this.#pick(this.#questions())): Promise<void> {
    if (!question || question.asks.isDead) return;
    const { asks, id, summary } = question;
    const isOpen = () => this.#questions().some((one) => one.id === id);
    const wasOpen = isOpen();
    const order = this.#orders.get(/\bo\d+\b/.exec(summary)?.[0] ?? '');
    this.#tell(`  ${asks.name} asks "${summary}": ${answer}`);
    await this.#ask(asks, 'security.answer', { id, answer }).catch((error) => this.#tell(`  (${error.message})`));
    await this.#company.settle(300);
    if (order && answer === 'decline' && wasOpen && !asks.isDead && !isOpen())
      Object.assign(order, { isDeclined: order.times === 0, endedAt: asks });
  }

  async #answer(pc: WorkingPc): Promise<void> {
    if (pc.isDead) return;
    const todos = (await pc.ask('todos.list', {})) as TaskView[];
    for (const { id, title } of todos) {
      this.#tell(`  "${title}" Yes`);
      const order = this.#orders.get(/^Shall I order (o\d+)\?$/.exec(title)?.[1] ?? '');
      if (order?.isStopped) order.isWantedAgain = true;
      if (order) order.isDeclined = false;
      const answer = { choice: 'Yes' };
      await this.#ask(pc, 'tasks.finish', { id, answer }).catch((error) => this.#tell(`  (${error.message})`));
    }
  }

  async #restart(): Promise<void> {
    for (const pc of this.#pcs) await pc.restart();
    for (const turn of this.#turns) if (turn.pc.isDead) this.#turns.delete(turn);
    await this.#meet();
  }

  // The end, and what a person sees then

  async #end(): Promise<void> {
    this.#tell('In the end nothing fails any more.');
    for (const pc of this.#pcs) pc.killAfter(Infinity);
    await this.#restart();
    await this.#resumeAll();
    for (const id of Object.values(this.#agents)) {
      if (this.#home.services.agents.get(id)?.archivedAt) await this.#home.ask('agents.restore', { id });
      await this.#home.ask('agents.update', { id, patch: { status: 'idle' } });
    }
    for (const pc of [this.#home, this.#office]) {
      for (const { id } of pc.services.accounts.list()) await pc.ask('accounts.update', { id, enabled: true });
      await pc.addAccount();
    }
    await this.#meet();
    let worked = true;
    for (let round = 0; round < 8 || (worked && round < 40); round++) {
      worked = false;
      for (let n = 0; n < 12; n++) {
        const questions = this.#questions();
        for (const question of questions) await this.#answerStep('once', question);
        await this.#answer(this.#home);
        await this.#answer(this.#anns);
        if (this.#turns.size === 0 && questions.length === 0) break;
        worked = true;
        for (const turn of this.#turns) turn.go();
        await this.#company.settle(100);
      }
      await this.#pass(round < 4 ? 10 * minuteMs : hourMs);
    }
    for (const order of this.#orders.values())
      if (order.times === 0 && !order.isUnsure && !order.isDeclined && !this.#isTold(order))
        this.#fault(`${order.item} is never ordered, and nobody says so`);
    for (const pc of this.#pcs) {
      const { entries } = pc.services.log as MemoryLog;
      for (const { level, message, fields } of entries)
        if (level !== 'debug' && level !== 'info')
          this.#tell(`(${pc.name} logs: ${message} ${JSON.stringify(fields ?? {})})`);
    }
  }

  /** The person presses Resume at one PC, and it holds on both. */
  async #resumeAll(): Promise<void> {
    const own = [this.#home, this.#office];
    const stopped = () => own.filter(({ services }) => services.workStop.stopped).map(({ name }) => name);
    if (stopped().length === 1) this.#fault(`only ${stopped()} is stopped`);
    await this.#office.ask('work.resume', {});
    await this.#company.settle(500);
    if (stopped().length > 0) this.#fault(`${stopped()} stays stopped`);
  }

  /** What the person finds where they gave the order. */
  #isTold({ item, to, chatId, messageId, taskId, isStopped }: Order): boolean {
    const { chats, tasks } = this.#home.services;
    const runs = this.#readBy.get(item) ?? new Set();
    const lines = chatId ? chats.messages(chatId, { limit: 500 }) : [];
    // Of a planned line, nobody knew the id.
    const order = lines.find(({ id, body }) => (messageId ? id === messageId : body.endsWith(` ${item}.`)));
    if (messageId && !lines.some(({ id, body }) => id === messageId && body.includes(`${item}.`))) return true;
    const saysNo = ({ body }: Message) => body.includes(notOrdered(item));
    if ([...lines, ...(taskId ? chats.messages(taskId) : [])].some(saysNo)) return true;
    const isBroken = ({ state }: Message) => state === 'failed' || state === 'stopped';
    // Not by their places: a line that waits may go behind what was said since.
    const isAbout = ({ runId = '', authorId, createdAt }: Message) =>
      runs.has(runId) || (authorId === this.#agents[to] && order !== undefined && createdAt >= order.createdAt);
    if (lines.some((line) => isBroken(line) && isAbout(line))) return true;
    // The mark of a Stop goes with the next start once the agent has said something else there.
    if (isStopped) return true;
    // A part that was stopped stands in its group, from where it can run again.
    const parts = [this.#home, this.#office].flatMap(({ services }) =>
      services.splits.list({ agentId: this.#agents[to] }).flatMap(({ splits }) => splits),
    );
    if (parts.some(({ title, status }) => title === item && status === 'stopped')) return true;
    const task = taskId ? tasks.repo.get(taskId) : undefined;
    const asksFor = ({ id, title }: Task) => id === taskId || id === chatId || new RegExp(`\\b${item}\\b`).test(title);
    const about = tasks.repo.list().filter(asksFor);
    // Where the agent had asked for it, say.
    const isBrokenThere = ({ id }: Task) => chats.get(id) !== undefined && chats.messages(id).some(isBroken);
    if (about.some((one) => one.waitingOn?.on === 'paused' || isBrokenThere(one))) return true;
    if (task) this.#tell(`  (task of ${item}: ${JSON.stringify(task)})`);
    return false;
  }
}

const bag = [
  ...Array.from({ length: 5 }, () => 'writes'),
  ...Array.from({ length: 2 }, () => 'Ann writes'),
  ...Array.from({ length: 3 }, () => 'gives a task'),
  ...Array.from({ length: 2 }, () => 'comments on a task'),
  'plans a line',
  ...Array.from({ length: 9 }, () => 'agents work'),
  ...Array.from({ length: 2 }, () => 'a model fails'),
  ...Array.from({ length: 3 }, () => 'time passes'),
  'presses Stop',
  'stops all work',
  'resumes',
  'resumes',
  'edits a line',
  'deletes a line',
  'archives a chat',
  'moves an agent',
  'moves an agent',
  'pauses an agent',
  'answers what agents ask',
  'answers what agents ask',
  'takes an answer back',
  'takes an answer back',
  'goes into Secure mode, or out',
  'goes into Secure mode, or out',
  'answers a question about a step',
  'answers a question about a step',
  'answers it twice',
  'lets a question wait',
  'lets a question wait',
  'lets an agent go',
  'takes an agent back',
  'the budget runs out',
  'the account goes, or comes back',
  'is killed',
  'starts again',
  'two PCs lose each other',
  'two PCs lose each other',
  'two PCs meet for a moment',
  'is closed',
  'is closed',
  'is opened',
  'loses its network',
  'all meet',
];
