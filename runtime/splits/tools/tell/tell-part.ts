import { dropUndefined } from '../../../../common/columns.ts';
import { OstrelError } from '../../../../common/errors.ts';
import { hasEnded, type SplitPart } from '../../../../common/records/split.ts';
import type { Services } from '../../../services.ts';
import { noteToPart } from './deliver-note.ts';

export interface Message {
  text?: string;
  stop?: boolean;
  model?: string;
  effort?: string;
  temperature?: number;
}

const undelivered =
  'not delivered: its engine takes nothing mid-turn – I tell it through its next start or read its result';

export function settingsText({ model, effort, temperature }: Message): string {
  return [model, effort, temperature !== undefined && `temperature ${temperature}`].filter(Boolean).join(' · ');
}

export function hasSettings({ model, effort, temperature }: Message): boolean {
  return [model, effort, temperature].some((value) => value !== undefined);
}

/** Tells, changes or stops one part, and says what came of it. */
export async function tellPart(services: Services, part: SplitPart, teller: string, message: Message) {
  const { id, idx, agentId, status } = part;
  if (hasEnded(part)) return { idx, ended: status };
  if (message.stop) return { idx, stopped: services.splits.stop({ splitId: id }, agentId) > 0 };

  const answer: { idx: number; changed?: string; note?: string; error?: string } = { idx };
  const lines = message.text ? [`${teller} tells me: ${message.text}`] : [];
  if (hasSettings(message)) {
    try {
      const { changed, settings } = changePart(services, part, message);
      answer.changed = changed;
      lines.push(`${teller} set me to ${settings}.`);
    } catch (error) {
      if (!(error instanceof OstrelError)) throw error;
      answer.error = error.message;
    }
  }
  if (lines.length > 0) answer.note = (await noteToPart(services, part, lines.join('\n'))) ?? undelivered;
  return answer;
}

/** A part that works switches inside its turn where its engine can; its temperature holds from its next start. */
function changePart(services: Services, { id, agentId }: SplitPart, message: Message) {
  const { splits, turns } = services;
  const { model, effort, temperature } = message;
  const tuned = splits.tune(id, dropUndefined({ model, effort, temperature }));
  if (!tuned) throw new OstrelError('conflict', 'This part can no longer be changed.');
  const settings = settingsText({
    model: model === undefined ? undefined : (tuned.model ?? "my origin's model"),
    effort: effort === undefined ? undefined : tuned.effort,
    temperature: temperature === undefined ? undefined : tuned.temperature,
  });

  const turn = turns.activity().find(({ split }) => split?.id === id);
  if (!turn) return { settings, changed: 'from its start' };
  const modelId = model === undefined ? turn.model : tuned.model?.includes(':') ? tuned.model : undefined;
  const asksTurn = modelId !== undefined && (model !== undefined || effort !== undefined);
  const route = dropUndefined({ modelId, effort: tuned.effort });
  const switched = asksTurn && turns.continueNow(agentId, turn.runId, '', route);
  if (!switched) {
    const changed = 'from its next start (its running turn stays on what it runs)';
    return { settings: `${settings} from my next start`, changed };
  }
  const later = temperature !== undefined;
  return {
    settings: `${settings}${later ? ' – the temperature from my next start' : ''}`,
    changed: `switched inside its turn${later ? ' (its temperature from its next start)' : ''}`,
  };
}
