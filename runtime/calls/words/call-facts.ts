import { playTime } from '../../../common/media/media-time.ts';
import { pauseOf } from '../../../common/org/agent-pause.ts';
import type { LiveCallAgent, LiveCallState } from '../../../common/records/call.ts';
import { inQuotes } from '../../../common/text/in-quotes.ts';
import { listText } from '../../../common/text/present-texts.ts';
import { asLines, dotted, joined } from '../../../common/text/wording.ts';
import { voiceTraits } from '../../models/voices/voice-offers.ts';
import { chatSettingWords } from '../../org/agent-texts/chat-setting-words.ts';
import { lookUp } from '../../org/agent-texts/look-up.ts';
import { timeLine } from '../../org/agent-texts/time-line.ts';
import type { Services } from '../../services.ts';
import { nameHere } from '../../visibility/member-names.ts';
import { type HandedOver, newLines, stopText, titleChars } from '../work/call-texts.ts';
import type { CallView } from '../work/call-view.ts';

/** What every fact can be made of. `agentId`: who is told it, or speaks. */
interface InCall {
  services: Services;
  chatId: string;
  agentId: string;
}

/** Who is told during a call how things stand, and what else their words are made of. */
interface Hearers {
  /** The free voice, before each of its answers. `atWork`: a line for each of the call's agents that works. */
  freeVoice: InCall & { atWork: readonly string[] };
  /** A live voice, at its beginning and within a minute of a change. Its instructions may be as old as the call. */
  liveVoice: InCall;
  /** An agent at work, in the prompt of each turn. */
  agent: InCall & { state: LiveCallState; unseen: HandedOver; view: CallView };
}

type CallFact = {
  [Hearer in keyof Hearers]: ((known: Hearers[Hearer]) => string | false | undefined) | typeof untold;
};

/** They need not know, or learn it otherwise. */
const untold = 'untold';

/** In the order in which they are told. */
const callFacts: Record<string, CallFact> = {
  time: {
    freeVoice: ({ services }) => timeLine(services),
    liveVoice: ({ services }) => timeLine(services),
    // Each prompt has it, in calls or not.
    agent: untold,
  },
  workStop: {
    freeVoice: ({ services }) =>
      services.workStop.stopped &&
      `All agent work on this PC is stopped right now, until ${nameHere(services)} presses Resume: when they ask for work, I tell them so.`,
    // `whyIdle` answers it when it passes work on.
    liveVoice: untold,
    // `person` tells it.
    agent: untold,
  },
  chat: { freeVoice: chatText, liveVoice: chatText, agent: chatText },
  pause: {
    freeVoice: ({ services, agentId }) =>
      lookUp(services, () => pauseOf(services.agents.require(agentId))?.ownVoice(nameHere(services))),
    // `whyIdle`, too.
    liveVoice: untold,
    agent: untold,
  },
  work: {
    freeVoice: ({ atWork }) => asLines(atWork) || 'Nobody of us is working on anything.',
    // `voiceBrief` has it, and `WorkDigest` tells what changes.
    liveVoice: untold,
    agent: untold,
  },
  agents: {
    // `freeVoiceRules` and `voiceBrief` come anew with each change.
    freeVoice: untold,
    liveVoice: untold,
    agent: agentsText,
  },
  person: { freeVoice: untold, liveVoice: untold, agent: personText },
  others: { freeVoice: othersText, liveVoice: othersText, agent: othersText },
  shares: {
    // Only agents can look.
    freeVoice: untold,
    liveVoice: untold,
    agent({ state: { shares = [] }, view }) {
      const shown = shares.map(({ shows, name }) => `${shows} (${name})`).join(', ');
      return shown && `${view.person} shares: ${shown} – call.look sees it.`;
    },
  },
  said: {
    // They are spoken to.
    freeVoice: untold,
    liveVoice: untold,
    agent: ({ unseen, view }) => newLines(unseen, view),
  },
  outsiders: {
    // With them speaks a voice that has instructions of its own.
    freeVoice: untold,
    liveVoice: untold,
    agent: ({ view: { outside, person } }) =>
      outside &&
      `Someone other than ${person} is on the line and hears my voice: what I post here or give call.say, they hear.`,
  },
};

/** How things stand now, in the words for whoever hears it. */
export function callNow<Hearer extends keyof Hearers>(hearer: Hearer, known: Hearers[Hearer]): string {
  return asLines(
    Object.values(callFacts).map((fact) => {
      const tell: CallFact[Hearer] = fact[hearer];
      return tell === untold ? '' : tell(known);
    }),
  );
}

/** What an agent's prompt says about the call that it is in. `isHere`: its turn is about the call's own chat. */
export function callSection(known: Hearers['agent'], isHere = true): string {
  const { title } = known.view;
  const { startedAt, voice } = known.state;
  const chat = isHere ? 'this chat' : `the call's chat ${known.chatId}`;
  const place = dotted([
    `in ${title ? inQuotes(title, titleChars) : chat}`,
    playTime(Math.max(0, known.services.clock.now() - startedAt)),
    voice && voiceTraits[voice.engine].told,
  ]);
  return asLines([
    `## Live call (${place})`,
    callNow('agent', known),
    isIn(known) &&
      `What the person should hear from me I post as a <chat> block to ${chat} – my voice speaks it, so it is spoken words; what is for reading (a list, a table, a draft) goes in a block marked quiet: it stands in the chat, unsaid. My own notes about them stay outside blocks. call.say speaks from anywhere; call.invite brings someone in; call.leave steps out; call.look sees a shared screen or camera.`,
  ]);
}

function chatText({ services, chatId }: InCall): string {
  const chat = lookUp(services, () => services.chats.get(chatId));
  const words = chat && chatSettingWords(chat);
  return words ? `What is said here stands in a chat: ${words}.` : '';
}

function agentsText(known: Hearers['agent']): string {
  const { state, agentId } = known;
  const names = (role: LiveCallAgent['role']) =>
    shortList(state.agents.filter((agent) => agent.role === role && agent.agentId !== agentId).map(({ name }) => name));
  const own = isIn(known)
    ? 'I am in the call – my voice speaks for me.'
    : "I am listening in the background; the call's lines reach me at my next turn.";
  return `${own} Also in: ${names('in')}. Listening: ${names('listening')}. Knocking: ${names('knocking')}.`;
}

function personText({ state, view }: Hearers['agent']): string {
  const { people, voice } = state;
  const devices = people.find((one) => one.state === 'in')?.devices.join(', ') || '–';
  return joined(' ', [
    `${view.person} is on: ${devices}. Work stop: ${stopText(state, view)}.`,
    !!voice?.wordsSpoken && `Words my voice spoke this call: ${voice.wordsSpoken}.`,
  ]);
}

/** Other people: what the owner asks for may not be for their ears. */
function othersText({ services, chatId }: InCall): string | false {
  const people = services.calls.live.hub.ofChat(chatId)?.state.people ?? [];
  const names = people.flatMap(({ id, name, state }) => (state === 'in' && id !== services.pcs.person() ? name : []));
  return (
    names.length > 0 &&
    `In the call besides ${nameHere(services)}: ${listText(names)}. They hear all that is said aloud: what I know for ${nameHere(services)} alone, I keep to myself.`
  );
}

function isIn({ state, agentId }: Hearers['agent']): boolean {
  return state.agents.some((agent) => agent.agentId === agentId && agent.role === 'in');
}

function shortList(names: readonly string[]): string {
  const rest = names.length - 3;
  return (names.slice(0, 3).join(', ') || '–') + (rest > 0 ? ` +${rest}` : '');
}
