import { callMovedReason } from '../../../common/calls/call-constants.ts';
import { withExplanation, withSummary } from '../../../common/calls/record-changes.ts';
import { OstrelError } from '../../../common/errors.ts';
import {
  type CallAttendance,
  type CallRecord,
  type CallRole,
  type CallVoice,
  hearsCall,
  type LiveCallState,
} from '../../../common/records/call.ts';
import { firstChars } from '../../../common/text/cut-text.ts';
import type { SpeechSource } from '../../visibility/whose-voice.ts';
import { isPersonSource, sourceName, wordsOfSource, wordsOfStranger } from '../../visibility/whose-voice.ts';
import { colleaguesIn, nobodysWords, ownersWords, type WhoseWords, wordsFor } from '../../visibility/whose-words.ts';
import { FloorControl } from '../floor/floor-control.ts';
import type { Saying, VoiceSession } from '../voices/voice-engine.ts';
import { wordCount } from '../words/call-line-text.ts';
import { knockText, notStopped } from '../words/talker/talker-notes.ts';
import { AttachedVoice } from './attached-voice.ts';
import { attendanceAt } from './attendance.ts';
import { withCaption } from './captions.ts';
import { writtenCommand } from './commands/match-command.ts';
import { VoiceCommands } from './commands/voice-commands.ts';
import type { CallParts, HubNeeds } from './hub-needs.ts';
import { type Knock, LiveCall, mainVoice, type NewLine } from './live-call.ts';
import { costOf, fromRecord, openState } from './open-state.ts';
import { PersonTurn } from './person-turn.ts';
import { SpeakingOrder } from './speaking-order.ts';

const lastWordsMs = 2500;
const whyChars = 200;

type Command = 'stop' | 'resume';

/** `name`: unless it is the owner. */
interface Speaker {
  whose: WhoseWords;
  name?: string;
}

/** Without an id, nobody here knows them but by that name. */
export interface OtherPerson {
  name: string;
  personId?: string;
}

interface RoleChange {
  agentId: string;
  role: CallRole;
  by: string;
  why?: string;
}

interface HubListeners {
  /** The person said this, and it was no stop word. */
  sentence: (call: LiveCall, text: string) => void;
  /** An agent has ended its answer. */
  answerDone: (call: LiveCall, agentId: string) => void;
  /** Nobody has been told of it yet. */
  opening: (call: LiveCall) => void;
  opened: (call: LiveCall) => void;
  /** An agent that knocked has got this role, from whom it says. */
  knocked: (call: LiveCall, agentId: string, knock: Knock, given: Pick<RoleChange, 'role' | 'by'>) => void;
  ended: (call: LiveCall) => void;
}

/** The live calls of this PC: what was said meets here, and goes on to the parts that act on it. */
export class CallHub {
  readonly floor: FloorControl;
  readonly parts: Partial<CallParts> = {};
  readonly #calls = new Map<string, LiveCall>();
  readonly #commands = new WeakMap<LiveCall, VoiceCommands>();
  readonly #closing = new Set<LiveCall>();
  readonly #listeners: Partial<HubListeners>[] = [];
  readonly #unfollow: (() => void)[];

  constructor(readonly needs: HubNeeds) {
    const { log, clock, timers } = needs;
    this.floor = new FloorControl({
      clock,
      timers,
      isOn: needs.isFloorOn,
      isHeld: needs.isHeld,
      grant: (call, { agentId, why, about }) => {
        const isIn = call.agent(agentId)?.role === 'in';
        if (!isIn) this.setRole(call, { agentId, role: 'in', by: 'gate', why: about || 'given the floor' });
        // Whom the person named has had their words already.
        if (why !== 'named') this.parts.addressed?.(call, [agentId], about);
        call.speakingOrder.grant(agentId);
      },
    });
    this.#unfollow = [
      log.onStart((conversationId, callId) => this.open(conversationId, callId)),
      log.onEnd((_, callId, ended) => this.close(callId, ended)),
    ];
    for (const { conversationId, callId } of log.running()) this.open(conversationId, callId);
  }

  listen(listeners: Partial<HubListeners>): void {
    this.#listeners.push(listeners);
  }

  all(): LiveCall[] {
    return [...this.#calls.values()];
  }

  get(callId: string): LiveCall | undefined {
    return this.#calls.get(callId);
  }

  /** For callers from outside. */
  need(callId: string): LiveCall {
    const call = this.#calls.get(callId);
    if (!call) throw new OstrelError('not_found', `No live call ${callId} on this PC.`);
    return call;
  }

  ofChat(conversationId: string): LiveCall | undefined {
    return this.all().find(({ state }) => state.conversationId === conversationId);
  }

  /** Where the agent takes part or listens. */
  ofAgent(agentId: string): LiveCall[] {
    return this.all().filter((call) => hearsCall(call.agent(agentId)?.role ?? 'out'));
  }

  /** Still the call that it was before an `await`. */
  has(call: LiveCall): boolean {
    return this.#calls.get(call.id) === call;
  }

  open(conversationId: string, callId: string): void {
    const { log, team, clock, timers, publish } = this.needs;
    const record = log.record(conversationId, callId);
    const open = this.#calls.get(callId);
    if (open) this.follow(open);
    if (open || !record) return;
    const call = new LiveCall(openState(team, conversationId, record, clock.now()), record, {
      clock,
      timers,
      publish,
      answers: () => this.needs.answers(conversationId),
      write: (change) => log.write(callId, change),
      shown: (now, state) => fromRecord(team, now, state, clock.now()),
    });
    call.person = new PersonTurn(timers, () => this.#personChanged(call));
    call.speakingOrder = new SpeakingOrder(call, {
      clock,
      timers,
      openVoice: (agentId) => this.needs.openVoice(callId, agentId),
      closeVoice: (agentId) => {
        const voice = call.voices.get(agentId);
        this.voiceClosed(call, agentId);
        voice?.close();
      },
      changed: (began) => this.#speakerChanged(call, began),
    });
    const onHit = (hit: Command) => {
      call.stopWord ||= hit === 'stop';
      this.#command(call, hit, { whose: ownersWords });
    };
    this.#commands.set(call, new VoiceCommands({ clock, timers, words: this.needs.commandWords, onHit }));
    this.#calls.set(callId, call);
    this.#tell('opening', (heard) => heard(call));
    this.#writeRoles(call);
    this.floor.sync(call);
    call.change({}, true);
    this.#tell('opened', (heard) => heard(call));
  }

  /** The record reads otherwise now. */
  follow(call: LiveCall): void {
    const record = this.needs.log.record(call.state.conversationId, call.id);
    if (record) call.follow(record);
  }

  configure(
    call: LiveCall,
    {
      scope,
      lead,
      roles = {},
      why,
    }: Pick<LiveCallState, 'scope'> & { lead?: string; roles?: Record<string, CallRole>; why?: string },
  ): void {
    call.change({ scope, ...(lead && { lead }) });
    const given = Object.entries(lead ? { ...roles, [lead]: 'in' as const } : roles);
    for (const [agentId, role] of given) this.#applyRole(call, { agentId, role, by: 'start', why });
    // Who was there before anybody was chosen is not in it.
    call.write(({ attendance: _, ...record }) => record);
    this.#rolesChanged(call);
  }

  setRole(call: LiveCall, change: RoleChange & { role: Exclude<CallRole, 'knocking'> }): void {
    const { role, agentId, by } = change;
    if (!this.#applyRole(call, change)) return;
    this.#rolesChanged(call);
    const knock = call.knocks.get(agentId);
    if (!knock) return;
    call.knocks.delete(agentId);
    call.speakingOrder.settled(agentId);
    if (by !== `agent:${agentId}`) this.#tell('knocked', (heard) => heard(call, agentId, knock, { role, by }));
  }

  /** The agent asks to come in, and learns what comes of that. */
  knock(call: LiveCall, agentId: string, knock: Knock): void {
    call.knocks.set(agentId, knock);
    const why = knock.isOverheard ? '' : knock.why;
    if (!this.#applyRole(call, { agentId, role: 'knocking', by: `agent:${agentId}`, why })) return;
    this.#rolesChanged(call);
    this.#askIn(call, agentId);
  }

  /** Whoever is in a call looks at no screen: the voice asks whether they let the agent in. */
  #askIn(call: LiveCall, agentId: string): void {
    const { name = '', why } = call.agent(agentId) ?? {};
    const isFree = call.voices.get(mainVoice)?.transport === 'device-speech';
    const mayLetIn = this.needs.team.isOpenTo(call.state.conversationId, agentId);
    const by = mayLetIn ? (isFree ? 'work' : 'voice') : 'person';
    call.speakingOrder.say(call.state.lead, knockText(name, why, by), agentId);
  }

  setVoiceMode(call: LiveCall, mode: CallVoice['mode']): void {
    const { voice } = call.state;
    if (!voice || voice.mode === mode) return;
    call.change({ voice: { ...voice, mode } }, true);
    for (const session of call.voices.values()) session.setQuiet(mode === 'quiet');
  }

  /** A voice without an agent is the call's main one, which hears the person. */
  attachVoice(
    call: LiveCall,
    session: VoiceSession,
    voice: CallVoice,
    source: SpeechSource,
    agentId: string = mainVoice,
  ): AttachedVoice {
    call.voices.set(agentId, session);
    call.seats.set(agentId, source);
    if (!isPersonSource(source)) call.strangers.add(source);
    if (agentId === mainVoice) {
      // Who spoke into the voice before is not heard to the end.
      call.person.end();
      call.ear = mainVoice;
    }
    const isShown = agentId === mainVoice || !call.state.voice;
    const media = { ...call.state.media, transport: voice.transport };
    call.change(isShown ? { voice: { ...voice, ...costOf(call.record) }, media } : {}, true);
    if (agentId !== mainVoice && !call.state.stop) this.parts.roles?.(call);
    if (agentId === mainVoice) this.#greet(call, voice);
    call.speakingOrder.next();
    return new AttachedVoice(this, call, agentId, session, source);
  }

  voiceClosed(call: LiveCall, key: string): void {
    call.voices.delete(key);
    call.seats.delete(key);
    if (call.ear === key) {
      call.ear = undefined;
      call.person.end();
    }
    call.speakingOrder.closed(key);
    call.change({}, true);
    if (key !== mainVoice && !call.state.stop && !this.#closing.has(call)) this.parts.roles?.(call);
  }

  heardPartial(call: LiveCall, text: string, source: SpeechSource): void {
    const isPerson = isPersonSource(source);
    if (isPerson) {
      call.person.partial();
      this.#commands.get(call)?.partial(text);
    }
    const from = isPerson ? 'person' : source;
    const name = isPerson ? this.needs.team.person().name : source;
    const caption = { at: this.needs.clock.now(), from, name, text, partial: true, source } as const;
    call.change({ caption: withCaption(call.state.caption, caption) });
  }

  /** `by`: another person than the PC's owner, whom no voice here hears. */
  heard(
    call: LiveCall,
    text: string,
    source: SpeechSource,
    { by, messageId }: { by?: OtherPerson; messageId?: string } = {},
  ): void {
    const line = by ? this.othersLine(text, by) : this.heardLine(call, text, source);
    call.addLine({ ...line, messageId });
    if (by) this.#colleagueSaid(call, text, { whose: line.whose, name: by.name });
    else if (isPersonSource(source)) this.#personSaid(call, text);
    else call.person.words();
    this.parts.utterance?.(call);
  }

  heardLine(call: LiveCall, text: string, source: SpeechSource): NewLine {
    const heard = { text, source, whose: wordsOfSource(source, call) };
    if (isPersonSource(source)) return { ...heard, who: 'person', name: this.needs.team.person().name };
    return { ...heard, who: source.startsWith('caller:') ? 'caller' : 'app', name: sourceName(source) };
  }

  othersLine(text: string, { name, personId }: OtherPerson): NewLine {
    const whose = personId ? wordsFor([personId]) : wordsOfStranger(name);
    return { who: 'person', name, text, whose, ...(personId && { personId }) };
  }

  agentLine(who: 'voice' | 'agent', agentId: string, text: string): NewLine {
    return { who, agentId, name: this.needs.team.nameOf(agentId), text, whose: nobodysWords };
  }

  addVoiceLine(call: LiveCall, agentId: string, text: string, words = wordCount(text), heard = 'all'): void {
    call.addLine({ ...this.agentLine('voice', agentId, text), words, heard });
    this.parts.answered?.(call);
  }

  /** A voice is saying this for the agent; nothing more, once it is done. */
  saying(call: LiveCall, agentId: string, now?: Saying): void {
    const from = `voice:${agentId}`;
    const { caption } = call.state;
    const before = caption.find((one) => one.partial && one.from === from);
    const at = before?.at ?? this.needs.clock.now();
    const name = this.needs.team.nameOf(agentId);
    if (now) call.change({ caption: withCaption(caption, { at, from, name, partial: true, ...now }) });
    else if (before) call.change({ caption: caption.filter((one) => one !== before) });
  }

  /** The agent wrote this in the call's chat; `toSay` is how a voice is told of it. */
  agentWrote(call: LiveCall, agentId: string, text: string, toSay = text): void {
    call.addLine(this.agentLine('agent', agentId, text));
    const voice = call.voices.get(agentId) ?? call.voices.get(mainVoice);
    // The free voice reads the chat itself.
    if (call.agent(agentId)?.role !== 'in' || voice?.transport === 'device-speech') return;
    call.speakingOrder.say(agentId, toSay);
  }

  answerDone(call: LiveCall, agentId: string): void {
    this.parts.answered?.(call);
    this.#tell('answerDone', (heard) => heard(call, agentId));
  }

  /** All of it is a command, and nothing to answer. Where no work was ever stopped, "Go on" answers a question. */
  isCommand(text: string, { summary }: Pick<CallRecord, 'summary'>): boolean {
    const command = writtenCommand(text, this.needs.commandWords());
    return command === 'stop' || (command === 'resume' && !!summary?.stops.length);
  }

  /** Somebody wrote it in the call's chat. Whether it was a command. */
  wrote(call: LiveCall, text: string, by: Speaker): boolean {
    const command = writtenCommand(text, this.needs.commandWords());
    if (command) this.#command(call, command, by);
    return command !== undefined;
  }

  /**
   * Nobody speaks any more, nor has anything to say, whether an agent works or not. False when the one who wants it has
   * stopped no work, and must not hear that it is: some may go on that is not theirs to stop.
   */
  stop(call: LiveCall, by: 'word' | 'voice', whose: WhoseWords): boolean {
    this.silence(call);
    const stopped = this.parts.stop?.(call, by, whose) ?? [];
    return stopped.length > 0 || call.state.stop !== undefined || colleaguesIn(whose).length === 0;
  }

  silence(call: LiveCall): void {
    call.isSilenced = true;
    // Devices that read aloud have lines that no voice here knows of.
    call.change({ silencedAt: this.needs.clock.now() }, true);
    call.person.dropWords();
    this.floor.step(call, { type: 'stopped' });
    call.speakingOrder.stop();
  }

  close(callId: string, ended: boolean): void {
    const call = this.#calls.get(callId);
    if (!call) return;
    const lastWords = ended && !this.#closing.has(call) ? this.#ear(call)?.drain?.(lastWordsMs) : undefined;
    const end = () => this.has(call) && this.#end(call, ended);
    if (lastWords) {
      this.#closing.add(call);
      lastWords.then(end, end);
    } else end();
  }

  /** The runtime stops: no events, no summaries. */
  shutDown(): void {
    for (const unfollow of this.#unfollow) unfollow();
    for (const call of this.all()) this.#release(call);
  }

  #end(call: LiveCall, ended: boolean): void {
    this.#closing.add(call);
    call.speakingOrder.close();
    // The last they say, and what they cost, still belongs to the call.
    const reason = ended ? undefined : callMovedReason;
    for (const voice of [...call.voices.values()].reverse()) voice.close(reason);
    this.#release(call);
    try {
      this.parts.ended?.(call, ended);
    } catch (error) {
      this.needs.warn('call live end failed', call.id, error);
    }
    for (const [agentId, knock] of call.knocks)
      this.#tell('knocked', (heard) => heard(call, agentId, knock, { role: 'out', by: 'end' }));
    this.#tell('ended', (heard) => heard(call));
    if (ended) this.#writeSummary(call);
    // Where it goes on, another PC tells of it: pages here must not show how it stood.
    call.change({ state: 'ended' }, true);
  }

  #release(call: LiveCall): void {
    this.#calls.delete(call.id);
    this.#closing.delete(call);
    this.#commands.get(call)?.close();
    call.person.end();
    call.speakingOrder.close();
    this.floor.end(call);
    call.close();
  }

  /** The free voice reads it in the chat. */
  #greet(call: LiveCall, { transport }: CallVoice): void {
    const openings = call.openings.splice(0);
    if (transport !== 'device-speech') this.greet(call, openings);
  }

  /** The voice says it for all of them, and whose words those of the others are. */
  greet(call: LiveCall, openings: LiveCall['openings']): void {
    for (const { by, say } of openings) {
      const text = by === call.state.lead ? say : `${this.needs.team.nameOf(by)} is in the call, too: ${say}`;
      call.speakingOrder.say(call.state.lead, text);
    }
  }

  #ear(call: LiveCall): VoiceSession | undefined {
    return call.ear === undefined ? undefined : call.voices.get(call.ear);
  }

  #personChanged(call: LiveCall): void {
    if (!this.has(call)) return;
    const { hasWord } = call.person;
    this.floor.step(call, { type: hasWord ? 'personBegan' : 'look' });
    call.stopWord = false;
    if (hasWord) call.speakingOrder.personBegan();
    else call.speakingOrder.next();
  }

  #command(call: LiveCall, command: Command, by: Speaker): void {
    if (command === 'resume') this.parts.resume?.(call, 'word', '', by);
    else if (!this.stop(call, 'word', by.whose))
      for (const voice of call.voices.values()) voice.inform(`${by.name} said stop. ${notStopped}`);
  }

  #colleagueSaid(call: LiveCall, text: string, by: Speaker): void {
    const { clock, timers, commandWords: words } = this.needs;
    call.isSilenced = false;
    const onHit = (hit: Command) => this.#command(call, hit, by);
    new VoiceCommands({ clock, timers, words, onHit }).final(text);
  }

  #personSaid(call: LiveCall, text: string): void {
    const wasStopped = call.state.stop !== undefined;
    this.#commands.get(call)?.final(text);
    const isStop = !call.person.takeWords() || call.stopWord;
    call.stopWord = false;
    if (wasStopped && call.state.stop && !isStop) call.write(withExplanation);
    if (!isStop) {
      call.isSilenced = false;
      this.#tell('sentence', (heard) => heard(call, text));
    }
    this.floor.step(call, { type: 'personSpoke' });
    call.speakingOrder.awaitReply();
    call.person.words();
    call.speakingOrder.next();
  }

  #speakerChanged(call: LiveCall, began?: string): void {
    const { speaking } = call.speakingOrder;
    const agents = call.state.agents.map((agent) => {
      const speaks = agent.agentId === speaking;
      return agent.speaking === speaks ? agent : { ...agent, speaking: speaks };
    });
    call.change({ agents });
    this.floor.step(call, began === undefined ? { type: 'look' } : { type: 'agentBegan', agentId: began });
  }

  #applyRole(call: LiveCall, { agentId, role, by, why }: RoleChange): boolean {
    const { agents, lead } = call.state;
    const before = call.agent(agentId);
    if (before?.role === role && (why === undefined || before.why === why)) return false;
    const shownWhy = why === undefined ? before?.why : firstChars(why, whyChars);
    const since = this.needs.clock.now();
    const known = before ?? { agentId, name: this.needs.team.nameOf(agentId), speaking: false };
    const agent = { ...known, role, by, since, ...(shownWhy !== undefined && { why: shownWhy }) };
    const others = agents.map((old) => (old === before ? agent : old));
    call.change({ agents: before ? others : [...agents, agent], lead: role === 'in' && !lead ? agentId : lead });
    if (role !== 'in') {
      this.floor.step(call, { type: 'dismiss', agentId });
      call.speakingOrder.left(agentId);
    }
    return true;
  }

  #rolesChanged(call: LiveCall): void {
    this.#writeRoles(call);
    this.floor.sync(call);
    call.change({}, true);
    this.parts.roles?.(call);
  }

  /** The lead stands first. */
  #writeRoles(call: LiveCall): void {
    const { lead, agents } = call.state;
    const ids = call.withRole('in').map(({ agentId }) => agentId);
    const present = ids.includes(lead) ? [lead, ...ids.filter((id) => id !== lead)] : ids;
    // Of a call that begins, they are there from its first word.
    const now = call.record.attendance ? call.time() : call.record.startedAt;
    const attendance = attendanceAt(call.record.attendance, agents, now);
    const written = JSON.stringify([call.record.present, call.record.attendance]);
    if (JSON.stringify([present, attendance]) !== written) call.write((record) => ({ ...record, present, attendance }));
  }

  #writeSummary(call: LiveCall): void {
    const { voice } = call.state;
    const names = (some: readonly CallAttendance[] = []) => some.map(({ id }) => this.needs.team.nameOf(id));
    try {
      call.write((record) =>
        withSummary(record, {
          in: names(record.attendance?.filter(({ spoke }) => spoke)),
          listened: names(record.attendance?.filter(({ spoke }) => !spoke)),
          ...(voice && { engine: voice.engine }),
        }),
      );
    } catch (error) {
      this.needs.warn('call summary not written', call.id, error);
    }
  }

  #tell<Kind extends keyof HubListeners>(kind: Kind, tell: (listener: HubListeners[Kind]) => void): void {
    for (const listeners of this.#listeners) {
      const listener = listeners[kind];
      if (listener) tell(listener as HubListeners[Kind]);
    }
  }
}
