import type { LiveActivity } from '../../../../common/records/activity.ts';
import { brief, cleanLine } from '../../../../common/text/cut-text.ts';
import { inQuotes } from '../../../../common/text/in-quotes.ts';
import type { Services } from '../../../services.ts';
import { workEverywhere } from '../../../turns/agent-activity.ts';

const pcNameChars = 60;

/** What the agent does now, and who else works in the chat. */
export function workNowLine(services: Services, agentId: string, chatId: string): string {
  const isHere = ({ chats = [] }: LiveActivity) => chats.includes(chatId);
  const turns = workEverywhere(services).filter(({ split }) => !split);
  const mine = turns.filter((turn) => turn.agentId === agentId);
  const own = mine.find(isHere) ?? mine[0];
  const others = new Map(
    turns.filter((turn) => turn.agentId !== agentId && isHere(turn)).map((turn) => [turn.agentId, turn]),
  );
  const atWork = [...others.values()].map(
    (turn) => `${services.agents.get(turn.agentId)?.name ?? 'A colleague'} ${activityText(services, turn, chatId)}`,
  );
  const now = own ? `busy ${activityText(services, own, chatId)}` : idleText(services, agentId);
  return `My work right now: ${now}.${atWork.length > 0 ? ` At work in this chat: ${atWork.join('; ')}.` : ''}`;
}

function idleText(services: Services, agentId: string): string {
  const elsewhere = services.pcs.agentElsewhere(agentId);
  if (!elsewhere) return 'nothing is running';
  const pc = pcName(services, elsewhere) || 'another PC';
  return `nothing of mine runs that this PC hears of; my turns run on ${pc}`;
}

/** ` in this chat on the task "Order" (reading the offer) on Office-PC` */
function activityText(services: Services, turn: LiveActivity, chatId: string): string {
  const { chats = [], taskId, step, note, deviceId } = turn;
  const place = chats.includes(chatId) ? 'in this chat' : chats.length > 0 ? 'in another chat' : 'in no chat';
  const title = taskId && services.tasks.repo.get(taskId)?.title;
  const doing = brief((step || note || '').replace(/[()]/g, ''), 160);
  const pc = pcName(services, deviceId ?? services.pcs.self()?.id);
  return `${place}${title ? ` on the task ${inQuotes(title, 160)}` : ''}${doing && ` (${doing})`}${pc && ` on ${pc}`}`;
}

function pcName({ pcs }: Services, deviceId: string | undefined): string {
  const name = deviceId && pcs.store.get(deviceId)?.name;
  return brief(cleanLine(name || '').replace(/[()"]/g, ''), pcNameChars);
}
