import { systemId } from '../../../../common/ids.ts';
import { textPortion } from '../../../../common/portion.ts';
import type { LiveCallAgent, LiveCallState } from '../../../../common/records/call.ts';
import type { Message } from '../../../../common/records/message.ts';
import { brief } from '../../../../common/text/cut-text.ts';
import { joined, section } from '../../../../common/text/wording.ts';
import { guarded } from '../../../../machine/log/log.ts';
import { vocabularyOf } from '../../../media/hearing/dictation-context.ts';
import { authorName } from '../../../org/agent-texts/lines/author-name.ts';
import { lineContext } from '../../../org/agent-texts/lines/line-context.ts';
import { lookUp } from '../../../org/agent-texts/look-up.ts';
import { besideName } from '../../../org/agent-texts/told-of-agents.ts';
import type { Services } from '../../../services.ts';
import { hasColleagues } from '../../../turns/answer/answer-rule.ts';
import { nameHere } from '../../../visibility/member-names.ts';
import { isCallsChat } from '../../log/call-chat.ts';
import { linesForVoice, realtimeVoiceInstructions } from '../realtime-voice.ts';
import { moreInFullTurn } from '../voice-facts.ts';
import { mayTellWork, type WorkLines, workLinesFor } from '../work-lines.ts';
import { agentBlocks } from './agent-blocks.ts';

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
    const roles = others.map(({ agentId, name }) => ({ name, role: besideName(services.agents.get(agentId)) }));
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
    notes && `About ${nameHere(services)}: ${textPortion(services.secrets.redact(notes), notesChars, moreInFullTurn)}`,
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

const rules = [
  'I claim nothing the record does not hold: "done" only after the agent\'s post or its finished run says so.',
  'I make no commitments – dates, prices, deleting, sending: I say "I\'ll pass that on".',
  'A correction from the work wins over what I said: I say "Correction: …".',
  'The agent is "I" and I am its voice: first person, one name; with several agents in the call I name who speaks when it changes.',
  'When I do not know, I say what the work is doing now (its status) and that I will tell them when it reports – no guessing.',
  'When they say "Stop" (or "Stopp"), my whole answer is one word, "Stopped." – "Gestoppt." in German – never "pausing", "okay" or an explanation; then I listen.',
];

function callVoiceRules(isOnlyVoice: boolean): string {
  const first = isOnlyVoice
    ? 'I am the one voice of this call: only I speak in it.'
    : 'I am one voice of this call: only I speak for these agents; others speak in their own voices.';
  return ['My rules in this call:', ...[first, ...rules].map((rule, index) => `${index + 1}. ${rule}`)].join('\n');
}

const readLines = 32;
const shownLines = 16;
const lineChars = 1000;

type Call = Pick<LiveCallState, 'callId' | 'conversationId' | 'startedAt'>;

/** The last lines of a call's chat, each with its author. Of the calls chat, only those of this call. */
function chatTail(services: Services, { callId, conversationId, startedAt }: Call): string[] {
  const context = lineContext(services);
  const isOfCall = ({ meta, createdAt }: Message) => (meta.call ? meta.call.id === callId : createdAt >= startedAt);
  const lines = linesForVoice(services, conversationId, readLines);
  const shown = isCallsChat(services, conversationId) ? lines.filter(isOfCall) : lines;
  return shown.slice(-shownLines).map((line) => {
    const author = line.authorId === systemId && !line.meta.call ? 'Tamsel' : authorName(context, line);
    return `${author}: ${brief(services.secrets.redact(line.body), lineChars)}`;
  });
}
