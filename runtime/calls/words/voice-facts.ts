import { splitHowIWork } from '../../../common/org/instruction-sections.ts';
import { textPortion } from '../../../common/portion.ts';
import { brief } from '../../../common/text/cut-text.ts';
import { inQuotes } from '../../../common/text/in-quotes.ts';
import { answerLanguage } from '../../org/agent-texts/answer-language.ts';
import { lookUp } from '../../org/agent-texts/look-up.ts';
import { withoutComments } from '../../prompts/sections/standing-text.ts';
import type { Services } from '../../services.ts';
import { othersIn } from '../../turns/input/speakers.ts';
import { nameHere } from '../../visibility/member-names.ts';

const ownTextChars = 2500;

/** Of a text that is too long for a voice. */
export function moreInFullTurn(left: number): string {
  return `${left} more characters, which my full turn knows`;
}

/** What a voice's instructions say about the agent, the person and the chat. What is unknown is empty. */
export interface VoiceFacts {
  name: string;
  role: string;
  person: string;
  language: ReturnType<typeof answerLanguage>;
  /** ` in the chat "Launch"`, ` about the task "Order paper"` */
  inChat: string;
}

/** What a call's chat goes by. Of a task's room, that is the task. */
export function callTitle({ chats, tasks }: Pick<Services, 'chats' | 'tasks'>, chatId: string) {
  const chat = chats.get(chatId)?.title.trim() ?? '';
  const task = tasks.repo.get(chatId)?.title;
  return { title: chat || (task ?? ''), isTask: task !== undefined };
}

export function voiceFacts(services: Services, agentId: string, chatId: string): VoiceFacts {
  const agent = lookUp(services, () => services.agents.get(agentId));
  const { title, isTask } = lookUp(services, () => callTitle(services, chatId)) ?? {};
  return {
    name: agent?.name ?? 'the agent',
    role: brief(agent?.role ?? '', 200),
    person: nameHere(services),
    language: answerLanguage(services),
    inChat: title ? ` ${isTask ? 'about the task' : 'in the chat'} ${inQuotes(title, 120)}` : '',
  };
}

/** How the agent talks with the person, and in its own words who it is. */
export function familiarVoiceLines(services: Services, agentId: string, chatId: string, person: string): string[] {
  const text = lookUp(services, () => ownText(services, agentId, othersIn(services, chatId).length > 0));
  return [
    `I talk with ${person} the way we write to each other in our chats: as a colleague who knows them, by first name and in the familiar form (German "du", French "tu", Spanish "tú"), warm and direct – a teammate on the phone, not a hotline.`,
    ...(text ? [`Who I am and how I speak (my SYSTEM.md):\n${text}`] : []),
  ];
}

function ownText({ agents, secrets }: Services, agentId: string, othersHear: boolean): string {
  const { rest } = splitHowIWork(withoutComments(agents.instructions(agentId).readBy({ isOwner: !othersHear })));
  return textPortion(secrets.redact(rest), ownTextChars, moreInFullTurn);
}
