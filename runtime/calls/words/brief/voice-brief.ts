import { textPortion } from '../../../../common/portion.ts';
import type { LiveCallAgent, LiveCallState } from '../../../../common/records/call.ts';
import { joined, section } from '../../../../common/text/wording.ts';
import { guarded } from '../../../../machine/log/log.ts';
import { vocabularyOf } from '../../../media/hearing/dictation-context.ts';
import { lookUp } from '../../../org/agent-texts/look-up.ts';
import type { Services } from '../../../services.ts';
import { hasColleagues } from '../../../turns/answer/answer-rule.ts';
import { nameHere } from '../../../visibility/member-names.ts';
import { realtimeVoiceInstructions } from '../realtime-voice.ts';
import { mayTellWork, type WorkLines, workLinesFor } from '../work-lines.ts';
import { agentBlocks } from './agent-blocks.ts';
import { callVoiceRules } from './call-voice-rules.ts';
import { chatTail } from './chat-tail.ts';

const notesChars = 1200;
/** Of all but the voice's own instructions. */
const roomBytes = 12_000;
const separator = '\n\n';

interface BriefedCall {
  state: Readonly<LiveCallState>;
  /** The voices that agents have of their own stand under the agents' ids. */
  voices: ReadonlyMap<string, unknown>;
}

/** The standing instructions of one voice of a call. `ownVoiceOf`: the agent whose own voice it is; none for the main one. */
export function voiceBrief(
  services: Services,
  { state, voices }: BriefedCall,
  ownVoiceOf: string,
  digest: WorkLines,
): string {
  const present = state.agents.filter(({ role }) => role === 'in');
  const spokenFor = present.filter(({ agentId }) => (ownVoiceOf ? agentId === ownVoiceOf : !voices.has(agentId)));
  const self = spokenFor.find(({ agentId }) => agentId === state.lead) ?? spokenFor[0];
  const selfId = ownVoiceOf || self?.agentId || state.lead;
  const isOnlyVoice = !ownVoiceOf && !present.some(({ agentId }) => voices.has(agentId));

  const { conversationId } = state;
  const about = aboutText(services, hasColleagues(services, conversationId));
  const lines = workLinesFor(services, conversationId, digest);
  const agents = agentBlocks(services, present, selfId, lines, mayTellWork(services, conversationId));
  const room = roomBytes - bytesOf(about) - bytesOf(agents) - 2 * separator.length;
  return joined(separator, [
    selfText(services, state, selfId, spokenFor),
    callVoiceRules(isOnlyVoice),
    about,
    agents,
    chatText(lookUp(services, () => chatTail(services, state)) ?? [], room),
  ]);
}

function selfText(
  services: Services,
  { conversationId, agents }: LiveCallState,
  selfId: string,
  spokenFor: readonly LiveCallAgent[],
): string {
  const others = spokenFor.filter(({ agentId }) => agentId !== selfId);
  const write = () => {
    const roles = others.map(({ agentId, name }) => ({ name, role: services.agents.get(agentId)?.role ?? '' }));
    return realtimeVoiceInstructions(services, selfId, conversationId, roles);
  };
  const name = agents.find(({ agentId }) => agentId === selfId)?.name ?? 'the agent';
  const plain = `I am the live voice of ${name} in a call with ${nameHere(services)}.`;
  return guarded(services.log, 'call voice instructions not written', write) ?? plain;
}

function aboutText(services: Services, isShared: boolean): string {
  const notes = isShared ? undefined : lookUp(services, () => services.settings.get().profile.notes?.trim());
  const vocabulary = vocabularyOf(services);
  return joined(separator, [
    notes &&
      `About ${nameHere(services)}: ${textPortion(services.secrets.redact(notes), notesChars, (left) => `${left} more characters, which my full turn knows`)}`,
    vocabulary && `## Words and names to spell this way\n${vocabulary}`,
  ]);
}

/** As many of the last lines as there is room for. */
function chatText(lines: readonly string[], room: number): string {
  const text = section("### The chat's last lines (oldest first)", lines);
  return bytesOf(text) > room && lines.length > 0 ? chatText(lines.slice(1), room) : text;
}

function bytesOf(text: string): number {
  return new TextEncoder().encode(text).length;
}
