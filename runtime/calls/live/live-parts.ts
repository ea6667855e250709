import { callWords } from '../../../common/calls/call-constants.ts';
import { isCallRecord } from '../../../common/chats/call-lines.ts';
import type { Message } from '../../../common/records/message.ts';
import type { Timers } from '../../../common/time/timers.ts';
import { guarded } from '../../../machine/log/log.ts';
import type { Services } from '../../services.ts';
import { colleaguesOf } from '../../turns/answer/answer-rule.ts';
import { answeredNow } from '../../turns/input/answered-line.ts';
import { callVoiceText } from '../../turns/sessions/call-voice-text.ts';
import { knownMemberName, nameHere } from '../../visibility/member-names.ts';
import { isPersonSource } from '../../visibility/whose-voice.ts';
import { Switchboard } from '../floor/switchboard/switchboard.ts';
import { SwitchboardQuestion } from '../floor/switchboard/switchboard-question.ts';
import { CallHub } from '../hub/call-hub.ts';
import { ChatRows } from '../hub/chat-rows.ts';
import type { LiveCall } from '../hub/live-call.ts';
import { isCallsChat, isOpenTo, whyNotInCall } from '../log/call-chat.ts';
import { withLines } from '../log/call-lines.ts';
import { callPersonHere } from '../log/call-person.ts';
import type { CallService } from '../log/call-service.ts';
import { outsideRequest } from '../voices/outside-texts.ts';
import { voiceBrief } from '../words/brief/voice-brief.ts';
import { boundLiveCall, isForNearby } from '../words/nearby-words.ts';
import { freeVoiceRules } from '../words/talker/talker-notes.ts';
import { callAgentsOf, directAgentOf, hasLeftChat } from '../words/voice-agent.ts';
import { answerKnocks } from '../work/answered-knocks.ts';
import { CallEnds } from '../work/call-ends.ts';
import { CallStops, stoppedRules } from '../work/call-stops.ts';
import { CallToAgents } from '../work/call-to-agents.ts';
import { EndVerdicts } from '../work/end-verdicts.ts';
import { tellOfQuestions } from '../work/open-questions.ts';
import { UnseenLines } from '../work/unseen-lines.ts';
import { whyIdle } from '../work/why-idle.ts';
import { WorkDigest } from '../work/work-digest.ts';
import { runVoiceTool } from './voice-tools.ts';

const linesRead = 500;

/** The live calls of this PC, joined with the agents that work beside them. */
export class LiveParts {
  readonly hub: CallHub;
  readonly digest: WorkDigest;
  readonly verdicts: EndVerdicts;
  readonly toAgents: CallToAgents;
  readonly ends: CallEnds;
  readonly stops: CallStops;
  readonly #unseen: UnseenLines;
  /** The colleagues who heard each call when its voices were taught last. */
  readonly #hearers = new WeakMap<LiveCall, string>();
  readonly #unfollow: (() => void)[];

  constructor(
    private readonly services: Services,
    private readonly log: CallService,
    timers: Timers,
  ) {
    const { bus, clock } = services;
    this.hub = this.#openHub(timers);
    const calls = this.hub;
    this.digest = new WorkDigest(services, calls, timers);
    const addToSummary: CallService['addToSummary'] = (callId, summary) => log.addToSummary(callId, summary);
    this.verdicts = new EndVerdicts(services, { open: callVoiceText(services), addToSummary });
    this.#unseen = new UnseenLines(services);
    const resume = (call: { id: string }, text: string) => void this.stops.resume(calls.need(call.id), 'voice', text);
    this.toAgents = new CallToAgents(services, { calls, timers, resume }, this.#unseen);
    const takeTalker = (callId: string) => services.calls.talker.leave(callId);
    this.ends = new CallEnds(services, { verdicts: this.verdicts, takeTalker }, this.#unseen);
    const rules = (call: { id: string }, key: string) => this.rules(calls.need(call.id), key);
    this.stops = new CallStops(services, { calls, toAgents: this.toAgents, timers, digest: this.digest, rules });
    this.#join();
    answerKnocks(services, calls, this.toAgents);

    const question = new SwitchboardQuestion(services);
    new Switchboard(calls, {
      clock,
      timers,
      log: services.log,
      ask: (...asked) => question.ask(...asked),
      mayJoin: ({ state }, agentId) =>
        whyNotInCall(services, state.conversationId, agentId, { by: 'gate' }) === undefined,
    });
    calls.listen({ ended: (call) => question.close(call) });
    const rows = new ChatRows(
      calls,
      (id) => services.people.nameOf(id),
      () => services.pcs.person(),
    );
    calls.listen({
      opening: (call) => {
        this.#hearers.set(call, this.#hearersOf(call));
        // It ran before, on another PC.
        if (!call.record.present) return;
        const lines = this.#linesSince(call);
        rows.readAgain(call, lines);
        call.write((record) => withLines(services, record, lines));
      },
      opened: (call) => this.stops.follow(call),
    });
    const take = (line: Message) => {
      if (!this.#isKept(line)) log.rows.hear(() => rows.take(line));
      if (!isCallRecord(line) || !line.meta.call) return;
      this.showShares(line.meta.call.id);
      const now = log.rows.byId(line.id);
      if (now) log.rows.hear(() => this.stops.changed(now));
    };
    this.#unfollow = [
      tellOfQuestions(services, calls),
      bus.on('message.created', take),
      bus.on('message.updated', take),
      bus.on('conversation.upserted', () => {
        this.#sendOut();
        this.#followHearers();
      }),
      bus.on('agent.upserted', () => this.#sendOut()),
    ];
  }

  /** What the call's devices share is different. */
  showShares(callId: string): void {
    const call = this.hub.get(callId);
    const shares = this.log.shares(callId);
    if (call && JSON.stringify(shares) !== JSON.stringify(call.state.shares ?? [])) call.change({ shares }, true);
  }

  /** What the voice under that key goes by now. */
  rules(call: LiveCall, key: string): string {
    if (call.state.stop) return stoppedRules;
    if (call.voices.get(key)?.transport === 'device-speech') return freeVoiceRules(call.state);
    return voiceBrief(this.services, call, key, this.digest);
  }

  stop(): void {
    for (const unfollow of this.#unfollow) unfollow();
    this.digest.stop();
    this.toAgents.stop();
    this.#unseen.stop();
    this.stops.holds.stop();
    this.hub.shutDown();
  }

  /** Whoever is archived or removed from the chat hears no more of its call. */
  #sendOut(): void {
    this.services.calls.peers.sendOut();
    for (const call of this.hub.all())
      for (const { agentId, role } of call.state.agents)
        if (role !== 'out' && hasLeftChat(this.services, call.state.conversationId, agentId))
          this.hub.setRole(call, { agentId, role: 'out', by: 'person' });
  }

  /** What the voices know for the owner alone, such as the agents' other work, is for no colleague who comes in. */
  #followHearers(): void {
    for (const call of this.hub.all()) if (this.#hearers.get(call) !== this.#hearersOf(call)) this.#instruct(call);
  }

  #hearersOf({ state }: LiveCall): string {
    return colleaguesOf(this.services, state.conversationId).join(' ');
  }

  #linesSince({ id, state: { conversationId } }: LiveCall): Message[] {
    const { seq } = this.log.row(conversationId, id).row;
    return this.services.chats.messages(conversationId, { afterSeq: seq, limit: linesRead });
  }

  /** An agent wrote it on a model nearby, and the call's words go further. */
  #isKept(line: Message): boolean {
    const call = line.authorKind === 'agent' && !line.meta.call ? this.hub.ofChat(line.conversationId) : undefined;
    return call !== undefined && !boundLiveCall(this.services, call.state).nearby && isForNearby(this.services, line);
  }

  #openHub(timers: Timers): CallHub {
    const { services } = this;
    const { bus, clock, settings, log } = services;
    return new CallHub({
      log: this.log,
      clock,
      timers,
      team: {
        agentsOf(chatId) {
          const lead = directAgentOf(services, chatId) ?? services.chats.lead(chatId);
          const agents = callAgentsOf(services, chatId).map(({ id, name }) => ({ id, name }));
          return [...agents.filter(({ id }) => id === lead), ...agents.filter(({ id }) => id !== lead)];
        },
        nameOf: (id) => knownMemberName(services, id) ?? id,
        isOpenTo: (chatId, agentId) => isOpenTo(services, chatId, agentId),
        person: () => ({ id: services.pcs.person(), name: nameHere(services), personId: callPersonHere(services) }),
      },
      publish: (state) => bus.emit('calls.state', state),
      answers: (chatId) => answeredNow(services, chatId),
      openVoice(callId, agentId) {
        // Only beside a voice that the device hears straight from its provider can others speak.
        if (services.calls.voices.main(callId)?.transport === 'webrtc')
          bus.emit('calls.voiceControl', { callId, event: { type: 'tamsel.mouth', agentId, open: true } });
      },
      isFloorOn: () => settings.get().calls?.floor?.mode === 'on',
      isHeld: () => services.workStop.holds('calls'),
      commandWords: () => callWords(settings.get().calls ?? {}),
      warn: (message, callId, error) => log.warn(message, { callId, error }),
    });
  }

  #join(): void {
    const { hub, toAgents, stops, ends, services } = this;
    Object.assign(hub.parts, {
      addressed: (call, ids, about) => toAgents.addressed(call, ids, about),
      utterance: (call) => toAgents.utterance(call),
      answered: (call) => toAgents.answered(call),
      delegated(call, agentId, { source, ...asked }) {
        if (isPersonSource(source)) {
          toAgents.voiceRead(call.id, agentId, asked);
          return whyIdle(services, agentId);
        }
        // What a caller or an app asks for is no order.
        const text = outsideRequest(services, source, asked.text);
        toAgents.voiceRead(call.id, agentId, { ...asked, text, mode: 'next' });
        return undefined;
      },
      stop: (call, by, whose) =>
        guarded(services.log, 'call live: stop failed', () => stops.stop(call, by, whose).stopped, {
          callId: call.id,
        }) ?? [],
      resume: (call, how, text, by) => void stops.resume(call, how, text, by),
      roles: (call) => this.#instruct(call),
      ended: (call, ended) => {
        const decided = stops.ended(call, ended);
        toAgents.forget(call);
        ends.end(call, ended, decided);
      },
      toolCall: async (call, name, args, by) => runVoiceTool(services, call, { name, args, by }),
    } satisfies CallHub['parts']);
  }

  #instruct(call: LiveCall): void {
    const { log, chats, calls } = this.services;
    this.#hearers.set(call, this.#hearersOf(call));
    for (const [key, voice] of call.voices)
      guarded(log, 'call voice instructions not sent', () => voice.redirect(this.rules(call, key)), {
        callId: call.id,
      });
    const { conversationId: chatId } = call.state;
    calls.talker.teamChanged(chatId, call.id);
    if (!isCallsChat(this.services, chatId)) return;
    // Who speaks there reads it too.
    const add = call.withRole('in').flatMap(({ agentId }) => (chats.isMember(chatId, agentId) ? [] : agentId));
    const join = () => chats.setMembers(chatId, { add }, this.services.pcs.person(), { quiet: true });
    if (add.length > 0) calls.log.rows.hear(() => guarded(log, 'calls chat: member not added', join, { chatId }));
  }
}
