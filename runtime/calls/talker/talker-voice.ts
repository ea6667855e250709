import { leftToHolder } from '../../../common/calls/record-changes.ts';
import { heldSince } from '../../../common/calls/record-devices.ts';
import { callRecordOf } from '../../../common/chats/call-lines.ts';
import { isAgentTextLine, isPersonTextLine } from '../../../common/chats/line-rules.ts';
import { systemId } from '../../../common/ids.ts';
import { keepNewest } from '../../../common/keep-newest.ts';
import { heldStatus } from '../../../common/org/line-waits.ts';
import type { CallRecord } from '../../../common/records/call.ts';
import type { Message } from '../../../common/records/message.ts';
import type { Run } from '../../../common/records/run.ts';
import { joined } from '../../../common/text/wording.ts';
import { unrefTimers } from '../../../common/time/timers.ts';
import { guarded } from '../../../machine/log/log.ts';
import type { ConversationOpener, TextConversation } from '../../models/helper-calls/text-conversation.ts';
import { callWakeKey } from '../../org/delivery/wake-keys.ts';
import type { Services } from '../../services.ts';
import { hasColleagues } from '../../turns/answer/answer-rule.ts';
import { wordsOfLines } from '../../turns/input/words-of.ts';
import { callVoiceText } from '../../turns/sessions/call-voice-text.ts';
import { colleaguesBehind } from '../../visibility/colleague-turn.ts';
import { lastingWords } from '../../visibility/whose-words.ts';
import { isNearbyTurn } from '../../visibility/words-nearby.ts';
import { callNow } from '../words/call-facts.ts';
import { isForNearby } from '../words/nearby-words.ts';
import { heardAloudText, passOnNote, quietLineText, stepDoneText, typedText } from '../words/talker/talker-notes.ts';
import { talkerVoicePrompt } from '../words/talker/talker-prompt.ts';
import type { VoiceAnswer } from '../words/talker/voice-answer.ts';
import { workLinesFor } from '../words/work-lines.ts';
import { TalkerCall } from './talker-call.ts';
import { type TalkerSpeaker, talkerSpeaker } from './talker-team.ts';

const takenKept = 200;

/** The free voice: devices hear the person and read aloud, and a text model answers in the agents' names. */
export class TalkerVoice {
  /** By chat. */
  readonly #calls = new Map<string, TalkerCall>();
  /** Lines that other PCs left to this one, each with when it took the call over, and their calls. */
  readonly #taken = new Map<string, string>();
  readonly #stops: (() => void)[];
  #isStopped = false;

  constructor(
    private readonly services: Services,
    private readonly open: ConversationOpener = callVoiceText(services),
  ) {
    this.#stops = [
      services.bus.on('message.created', (line) => this.#heardFar(line)),
      services.bus.on('message.updated', (line) => services.calls.log.rows.hear(() => this.#takeLeft(line))),
      followAgents(services, this.#calls),
    ];
  }

  /** Whether it answers what the person says in the call. */
  serves(callId: string): boolean {
    const { calls, settings } = this.services;
    if (this.#isStopped || settings.get().voice.talker === false) return false;
    return calls.log.holds(callId) && calls.voices.usesTalker(callId) && this.#speaker(callId) !== undefined;
  }

  /** While it speaks in this call, and until that hands its end over. */
  in(callId: string): TalkerCall | undefined {
    return [...this.#calls.values()].find(({ needs }) => needs.callId === callId);
  }

  heard(line: Message): void {
    const { conversationId: chatId, mentions, authorId, meta } = line;
    const callId = meta.call?.id ?? '';
    const speaker = this.#isStopped ? undefined : this.#speaker(callId);
    const { inCall = [], listening = [] } = speaker?.team ?? {};
    const known = [authorId, speaker?.agentId, ...[...inCall, ...listening].map(({ id }) => id)];
    if (!speaker || mentions.some((id) => !known.includes(id))) letWorkAnswer(this.services, line);
    else this.#callIn(chatId, callId, speaker).heard(line);
  }

  /** The call has the free voice: its model is ready by the first words. */
  started(chatId: string, callId: string): void {
    const start = () => {
      const speaker = this.serves(callId) ? this.#speaker(callId) : undefined;
      if (!speaker) return;
      void this.services.stt.warm();
      this.#callIn(chatId, callId, speaker);
    };
    guarded(this.services.log, 'call voice did not open', start, { callId });
  }

  /** Other agents take part: a model that was taught otherwise makes room before the next words. */
  teamChanged(chatId: string, callId: string): void {
    const speaker = this.in(callId) ? this.#speaker(callId) : undefined;
    if (speaker) this.#callIn(chatId, callId, speaker);
  }

  /** It speaks in the call no more. */
  ended(callId: string): void {
    this.leave(callId)?.model.close();
  }

  /** The same, but its model stays open for whoever takes it. */
  leave(callId: string): TalkerCall | undefined {
    const call = this.in(callId);
    if (!call) return undefined;
    this.#calls.delete(call.needs.chatId);
    call.close();
    return call;
  }

  stop(): void {
    this.#isStopped = true;
    for (const stop of this.#stops) stop();
    for (const call of this.#calls.values()) {
      const left = call.close();
      call.model.close();
      if (left) letWorkAnswer(this.services, left, call.speaker.agentId);
    }
    this.#calls.clear();
  }

  #speaker(callId: string): TalkerSpeaker | undefined {
    const call = this.services.calls.live.hub.get(callId);
    return call && talkerSpeaker(this.services, call);
  }

  #callIn(chatId: string, callId: string, speaker: TalkerSpeaker): TalkerCall {
    const known = this.#calls.get(chatId);
    if (known?.needs.callId === callId) {
      const isOther = isTaughtOtherwise(known.speaker, speaker);
      if (hasNewHearer(known.speaker, speaker)) known.dropNotes();
      known.speaker = speaker;
      if (isOther) {
        known.model.close();
        known.model = this.#model(chatId, speaker);
      }
      return known;
    }
    if (known) this.ended(known.needs.callId);
    let wasExcused = false;
    const call = new TalkerCall(
      this.services,
      {
        chatId,
        callId,
        moment: () => this.#moment(call),
        deliver: (line, agentId) => letWorkAnswer(this.services, line, agentId),
        speaks: (agentId) => this.#speaks(callId, agentId),
        passOn: (agentId, answer, lines, told) => passOn(this.services, call.needs, { agentId, answer, lines, told }),
        stop: (lines) => this.#stop(callId, lines),
        failed: () => {
          const isHeld = this.services.dispatcher.heldWork(call.speaker.agentId) !== undefined;
          if (!wasExcused && !isHeld) excuseWait(this.services, { chatId, callId });
          wasExcused ||= !isHeld;
        },
      },
      speaker,
      this.#model(chatId, speaker),
    );
    this.#calls.set(chatId, call);
    this.services.calls.voices.holdTalker(chatId, callId);
    return call;
  }

  #moment({ needs, speaker }: TalkerCall): string {
    const { hub, digest } = this.services.calls.live;
    const { chatId } = needs;
    const lines = workLinesFor(this.services, chatId, digest, speaker.bound.nearby);
    const present = hub.get(needs.callId)?.withRole('in') ?? [];
    const atWork = present.flatMap(({ agentId, name, held }) => (held ? [] : (lines.line(agentId, name) ?? [])));
    return callNow('freeVoice', { services: this.services, chatId, agentId: speaker.agentId, atWork });
  }

  #model(chatId: string, { agentId, team, bound }: TalkerSpeaker): TextConversation {
    const system = talkerVoicePrompt(this.services, agentId, chatId, team);
    const model = this.open({ purpose: 'call voice', system, effort: 'low', bound });
    model.open();
    return model;
  }

  /** They said so in other words than the call's stop words, which stop at once. */
  #stop(callId: string, lines: readonly Message[]): boolean {
    const { hub } = this.services.calls.live;
    const call = hub.get(callId);
    return (
      !call || call.state.stop !== undefined || hub.stop(call, 'voice', wordsOfLines(this.services, lines.slice(-1)))
    );
  }

  #speaks(callId: string, agentId: string): void {
    const { hub } = this.services.calls.live;
    const call = hub.get(callId);
    if (call && call.agent(agentId)?.role !== 'in')
      hub.setRole(call, { agentId, role: 'in', by: 'gate', why: 'speaks in the call' });
  }

  /** Said on another PC. One PC answers it: the one that held the call then, unless it has given that away since. */
  #heardFar(line: Message): void {
    const { id: callId = '', relay, to } = line.meta.call ?? {};
    const { calls, pcs } = this.services;
    const record = relay && isPersonTextLine(line) && calls.log.record(line.conversationId, callId);
    if (!record) return;
    const isHere = pcs.isThisPc(record.pc);
    if (isHere && leftToHolder(record).includes(line.id)) this.#take(record, line);
    else if (!pcs.isThisPc(to ?? record.pc)) return;
    // Whoever held it to its end may have ended it without this line.
    else if (record.endedAt !== undefined || calls.log.holds(callId)) this.#answer(record, line);
    // After a kill it is not known yet who goes on with the call. Its end here sees to the line.
    else if (!isHere) calls.log.leaveToHolder(line.conversationId, callId, [line.id]);
  }

  /** This PC took the call over before the other one had answered these lines. It may have ended it since. */
  #takeLeft(row: Message): void {
    const { calls, pcs } = this.services;
    const record = callRecordOf(row);
    if (!record || !(record.endedAt === undefined ? calls.log.holds(record.id) : pcs.isThisPc(record.pc))) return;
    for (const id of leftToHolder(record)) {
      const line = this.services.chats.message(id);
      if (line) this.#take(record, line);
    }
  }

  #take(record: CallRecord, line: Message): void {
    const key = `${heldSince(record)} ${line.id}`;
    if (this.#taken.has(key)) return;
    this.#taken.set(key, record.id);
    keepNewest(this.#taken, takenKept);
    this.#answer(record, line);
  }

  /** The last words may come when the call has ended. */
  #answer(record: CallRecord, line: Message): void {
    if (this.serves(record.id)) this.heard(line);
    // The call has done as they said.
    else if (!this.services.calls.live.hub.isCommand(line.body, record)) letWorkAnswer(this.services, line);
  }
}

/** What the model was told and has heard before is not for a colleague who comes in. */
function hasNewHearer(before: TalkerSpeaker, now: TalkerSpeaker): boolean {
  return now.hearers.some((id) => !before.hearers.includes(id));
}

/** The model was told at the beginning for whom it speaks, and whether to name who does. Some words are for another one. */
function isTaughtOtherwise(before: TalkerSpeaker, now: TalkerSpeaker): boolean {
  if (before.bound.nearby !== now.bound.nearby || hasNewHearer(before, now)) return true;
  return (before.team === undefined) !== (now.team === undefined) || (!now.team && before.agentId !== now.agentId);
}

interface PassedOn {
  agentId: string;
  answer: VoiceAnswer;
  /** What the person had said, and what the voice told them. */
  lines: readonly Message[];
  told: string;
}

/** Hands what the voice cannot do itself to the agent's own work. */
function passOn(
  services: Services,
  { chatId, callId }: { chatId: string; callId: string },
  { agentId, answer, lines, told }: PassedOn,
): void {
  const { wakes, calls } = services;
  const mode = answer.now === undefined ? 'next' : 'now';
  // One order: what is for later would count as done with what is for now.
  const text = joined(' ', [answer.now, answer.next]);
  // Its answer is to all of them. Others may have spoken since.
  const whose = lastingWords(wordsOfLines(services, lines));
  const asked = lines.map(({ id }) => id);
  if (calls.live.toAgents.voiceRead(callId, agentId, { text, mode, whose, asked })) return;
  const note = passOnNote(services, mode, chatId, { lines, told, text });
  const coalesceKey = callWakeKey(callId, asked);
  wakes.wake({ agentId, reason: 'message', conversationId: chatId, note, coalesceKey, wokenBy: whose });
}

/** The agent's own work answers the line. */
function letWorkAnswer(services: Services, line: Message, agentId?: string): void {
  const mentions = agentId && !line.mentions.includes(agentId) ? [...line.mentions, agentId] : line.mentions;
  const deliver = () => services.delivery.onMessage({ ...line, silent: false, mentions });
  guarded(services.log, 'call voice line not delivered', deliver, { messageId: line.id });
}

/** An agent that writes a list quietly often says something to it in its next line. */
const saysItselfMs = 1500;

/** Tells the free voice of each chat what its agents write and finish. Gives the function that ends it. */
function followAgents(services: Services, calls: ReadonlyMap<string, TalkerCall>): () => void {
  const { bus } = services;

  function speaksFor({ needs, speaker }: TalkerCall, agentId: string): boolean {
    const call = services.calls.live.hub.get(needs.callId);
    return agentId === speaker.agentId || call?.agent(agentId)?.role === 'in';
  }

  /** After "stop" the voice says nothing of its own accord until the person speaks again. */
  function tell(call: TalkerCall, text: string, isToSay = true): void {
    const isSilenced = services.calls.live.hub.get(call.needs.callId)?.isSilenced === true;
    call.note(text, { say: isToSay && !isSilenced });
  }

  function wrote(line: Message): void {
    const { id, conversationId, meta, state, body, authorId, runId, silent } = line;
    const call = calls.get(conversationId);
    const isNew = call && state === 'final' && body.trim() !== '' && !call.told.has(id);
    const isTyped = isPersonTextLine(line) && !meta.call && !silent;
    // Nobody reads along, and no model can say it.
    if (isNew && meta.status?.type === heldStatus) sayInCall(services, call.needs, body);
    else if (!isNew || !(isTyped || isAgentTextLine(line)) || meta.call?.voice === 'realtime') return;
    else if (silent && !speaksFor(call, authorId)) return;
    else if (!call.speaker.bound.nearby && isForNearby(services, line)) return;
    call.told.add(id);
    if (runId) call.told.add(runId);
    if (line.kind !== 'text') return;
    if (isTyped) call.note(typedText(services, line));
    else if (silent) tellQuiet(call, quietLineText(services, authorId, body), runId);
    else {
      if (runId) call.loudRuns.add(runId);
      call.note(heardAloudText(services, authorId, body));
    }
  }

  function tellQuiet(call: TalkerCall, text: string, runId = ''): void {
    unrefTimers.set(() => {
      if (calls.get(call.needs.chatId) === call) tell(call, text, !call.loudRuns.has(runId));
    }, saysItselfMs);
  }

  function ended(run: Run): void {
    const { id, agentId, endedAt, summary, splitId, conversationId } = run;
    if (endedAt === undefined || !summary || splitId) return;
    for (const call of calls.values()) {
      const { chatId } = call.needs;
      const isElsewhere = conversationId !== chatId && speaksFor(call, agentId) && !call.told.has(id);
      // Colleagues hear the call, and not what the agents do for others.
      if (!isElsewhere || hasColleagues(services, chatId)) continue;
      if (!call.speaker.bound.nearby && isNearbyTurn(run)) continue;
      call.told.add(id);
      const live = services.calls.live.hub.get(call.needs.callId);
      for (const person of colleaguesBehind(services, id)) live?.toldFor.add(person);
      tell(call, stepDoneText(services, agentId, summary));
    }
  }

  const stops = [bus.on('message.created', wrote), bus.on('message.updated', wrote), bus.on('run.upserted', ended)];
  return () => {
    for (const stop of stops) stop();
  };
}

interface CallPlace {
  chatId: string;
  callId: string;
}

/** A line of the app itself that the devices of a call read out. */
function sayInCall(
  { chats, log }: Pick<Services, 'chats' | 'log'>,
  { chatId: conversationId, callId }: CallPlace,
  body: string,
): void {
  const call = { id: callId, participant: 'system', name: 'Tamsel' };
  const post = () => chats.send({ conversationId, authorId: systemId, body, meta: { call }, deliver: false });
  guarded(log, 'no-lane call line not stored', post, { callId });
}

/** No model has answered, and the agent's own work takes longer. */
function excuseWait(services: Services, place: CallPlace): void {
  const isGerman = services.settings.get().profile.language.startsWith('de');
  const text = isGerman ? 'Einen Moment bitte – die Antwort kommt.' : 'One moment, please – the answer is coming.';
  sayInCall(services, place, text);
}
