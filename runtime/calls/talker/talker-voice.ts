import { leftToHolder } from '../../../common/calls/record-changes.ts';
import { heldSince } from '../../../common/calls/record-devices.ts';
import { callRecordOf } from '../../../common/chats/call-lines.ts';
import { isPersonTextLine } from '../../../common/chats/line-rules.ts';
import { keepNewest } from '../../../common/keep-newest.ts';
import type { CallRecord } from '../../../common/records/call.ts';
import type { Message } from '../../../common/records/message.ts';
import { guarded } from '../../../machine/log/log.ts';
import type { ConversationOpener, TextConversation } from '../../models/helper-calls/text-conversation.ts';
import type { Services } from '../../services.ts';
import { callVoiceText } from '../../turns/sessions/call-voice-text.ts';
import { momentText } from '../words/talker/talker-notes.ts';
import { talkerVoicePrompt } from '../words/talker/talker-prompt.ts';
import { workLinesFor } from '../words/work-lines.ts';
import { followAgents } from './follow-agents.ts';
import { excuseWait } from './say-in-call.ts';
import { TalkerCall } from './talker-call.ts';
import { type TalkerSpeaker, talkerSpeaker } from './talker-team.ts';
import { letWorkAnswer, passOn } from './to-work.ts';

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
    const lines = workLinesFor(this.services, needs.chatId, digest, speaker.bound.nearby);
    const present = hub.get(needs.callId)?.withRole('in') ?? [];
    return momentText(
      this.services,
      speaker.agentId,
      present.flatMap(({ agentId, name, held }) => (held ? [] : (lines.line(agentId, name) ?? []))),
    );
  }

  #model(chatId: string, { agentId, team, bound }: TalkerSpeaker): TextConversation {
    const system = talkerVoicePrompt(this.services, agentId, chatId, team);
    const model = this.open({ purpose: 'call voice', system, effort: 'low', bound });
    model.open();
    return model;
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
    else if (record.endedAt !== undefined || calls.log.holds(callId)) this.#answer(callId, line);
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
    this.#answer(record.id, line);
  }

  /** The last words may come when the call has ended. */
  #answer(callId: string, line: Message): void {
    if (this.serves(callId)) this.heard(line);
    // The call has done as they said.
    else if (!this.services.calls.live.hub.isCommand(line.body)) letWorkAnswer(this.services, line);
  }
}

/** The model was told at the beginning for whom it speaks, and whether to name who does. Some words are for another one. */
function isTaughtOtherwise(before: TalkerSpeaker, now: TalkerSpeaker): boolean {
  if (before.bound.nearby !== now.bound.nearby) return true;
  return (before.team === undefined) !== (now.team === undefined) || (!now.team && before.agentId !== now.agentId);
}
