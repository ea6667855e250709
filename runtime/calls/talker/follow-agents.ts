import { isAgentTextLine } from '../../../common/chats/line-rules.ts';
import { heldStatus } from '../../../common/org/line-waits.ts';
import type { Message } from '../../../common/records/message.ts';
import type { Run } from '../../../common/records/run.ts';
import { unrefTimers } from '../../../common/time/timers.ts';
import type { Services } from '../../services.ts';
import { hasColleagues } from '../../turns/answer/answer-rule.ts';
import { colleaguesBehind } from '../../visibility/colleague-turn.ts';
import { isNearbyTurn } from '../../visibility/words-nearby.ts';
import { isForNearby } from '../words/nearby-words.ts';
import { heardAloudText, quietLineText, stepDoneText } from '../words/talker/talker-notes.ts';
import { sayInCall } from './say-in-call.ts';
import type { TalkerCall } from './talker-call.ts';

/** An agent that writes a list quietly often says something to it in its next line. */
const saysItselfMs = 1500;

/** Tells the free voice of each chat what its agents write and finish. Gives the function that ends it. */
export function followAgents(services: Services, calls: ReadonlyMap<string, TalkerCall>): () => void {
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
    // Nobody reads along, and no model can say it.
    if (isNew && meta.status?.type === heldStatus) sayInCall(services, call.needs, body);
    else if (!isNew || !isAgentTextLine(line) || meta.call?.voice === 'realtime') return;
    else if (silent && !speaksFor(call, authorId)) return;
    else if (!call.speaker.bound.nearby && isForNearby(services, line)) return;
    call.told.add(id);
    if (runId) call.told.add(runId);
    if (line.kind !== 'text') return;
    if (silent) tellQuiet(call, quietLineText(services, authorId, body), runId);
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
