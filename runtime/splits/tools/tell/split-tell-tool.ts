import { dropUndefined, eachField } from '../../../../common/columns.ts';
import { OstrelError } from '../../../../common/errors.ts';
import { is } from '../../../../common/fields/is.ts';
import { effortLevels } from '../../../../common/models/effort-levels.ts';
import { severalText } from '../../../../common/named.ts';
import { hasEnded, type SplitPart } from '../../../../common/records/split.ts';
import type { SplitFacts } from '../../../../common/records/split-facts.ts';
import { brief, cutText } from '../../../../common/text/cut-text.ts';
import { dotted } from '../../../../common/text/wording.ts';
import { mainThread } from '../../../../common/threads.ts';
import { guarded } from '../../../../machine/log/log.ts';
import type { Services } from '../../../services.ts';
import { defineTool } from '../../../tools/define-tool.ts';
import type { ToolContext } from '../../../tools/tool-context.ts';
import { reversibleEffect } from '../../../tools/tool-effect.ts';
import { errorResult } from '../../../tools/tool-result.ts';
import { mayEndNow } from '../../is-open-now.ts';
import { splitLimits, toOriginPrefix } from '../../split-limits.ts';
import { toOriginNote } from '../../texts/part-answer.ts';
import { findGroup, groupToTell } from '../find-group.ts';
import { words } from '../part-spec-fields.ts';
import { noteToOrigin, noteToPart } from './deliver-note.ts';

type Target = 'origin' | 'all' | number;

const undelivered =
  'not delivered: its engine takes nothing mid-turn – I tell it through its next start or read its result';

const toSchema = {
  anyOf: [
    { type: 'string', enum: ['origin', 'all'] },
    { type: 'integer', minimum: 1, maximum: splitLimits.partsPerCall },
  ],
} as const;

export const splitTellTool = defineTool({
  name: 'agents.split_tell',
  description:
    'Talks with my split parts while they work, steers or stops them. From a part, a note wakes my origin for a whole turn – or rides in the call that waits for me – so I send one when I need its answer to go on; what I found goes in my last words.',
  fields: {
    to: is
      .field<Target>(toSchema, (params, key) => params[key] as Target)
      .about('origin (from a part), a part number, or all.'),
    groupId: words(80).maybe().about('Default my group at work, of which there may be several; a part: its own.'),
    text: words(2000).maybe().about('Read at its next step, or at its start.'),
    stop: is.boolean.maybe().about('true ends it; to "all" without groupId ends every group of this thread.'),
    model: words(200)
      .maybe()
      .about('From its next start; a working part switches inside its turn where its engine allows.'),
    effort: is.oneOf(effortLevels).maybe(),
    temperature: is.number(0, 2).maybe(),
  },
  category: 'think',
  does: 'adds',
  shows: 'theirs',
  needs: {},
  reaches: 'nobody',
  describe({ to, text = '', stop, ...settings }) {
    if (to === 'origin') return reversibleEffect(cutText(`${toOriginPrefix} ${text}`, 300));
    const whom = to === 'all' ? 'my other parts' : `my part #${to}`;
    return reversibleEffect(cutText(`To ${whom}: ${dotted([stop && 'stop', settingsText(settings), text])}`, 300));
  },
  async run(args, context) {
    const message = { ...args, text: args.text?.trim() || undefined };
    if (args.to === 'origin') return tellOrigin(message, context);
    const stopsAll = args.to === 'all' && args.stop && !context.split && !args.groupId;
    return stopsAll ? stopEveryGroup(message, context) : tellParts(message, context);
  },
});

interface Message {
  text?: string;
  stop?: boolean;
  model?: string;
  effort?: string;
  temperature?: number;
}

type TellArgs = Message & { to: Target; groupId?: string };

async function tellOrigin({ text, stop, ...settings }: TellArgs, context: ToolContext) {
  const { services, split, runId } = context;
  if (!split) return errorResult('I am the origin: my notes go to a part number or "all".');
  if (stop || hasSettings(settings)) {
    return errorResult('My origin sets its own model and stops its own work – I tell it what I see (text).');
  }
  if (!text) return errorResult('Give the note (text).');
  const group = findGroup(context);
  if (!group) return errorResult('My group is no longer at work.');
  const journal = () =>
    services.runs.item(runId, { kind: 'note', name: toOriginNote, data: { text: services.secrets.redact(text) } });
  guarded(services.log, 'a note to the origin was not journalled', journal, { runId });
  const note = `My part ${labelOf(split)} (group ${group.id}) tells me: ${text}`;
  return { ok: true, to: 'origin', note: await noteToOrigin(services, split.splitId, group, note) };
}

function hasSettings({ model, effort, temperature }: Message): boolean {
  return [model, effort, temperature].some((value) => value !== undefined);
}

function labelOf({ idx, title }: SplitFacts): string {
  return `#${idx} “${brief(title, 80)}”`;
}

function stopEveryGroup({ text, ...settings }: TellArgs, { services, agent }: ToolContext) {
  // Whoever has more to say may mean to steer them, and all their work would end.
  if (text || hasSettings(settings)) return errorResult('Stopping every group takes stop alone.');
  const groups = services.splits
    .list({ agentId: agent.id, active: true })
    .filter((group) => group.thread === mainThread && mayEndNow(services, group));
  return {
    ok: true,
    stopped: groups.reduce((sum, { id }) => sum + services.splits.stop({ groupId: id }, agent.id), 0),
  };
}

async function tellParts({ to, groupId, ...message }: TellArgs, context: ToolContext) {
  const { services, split } = context;
  const meant = groupToTell(context, groupId, to === 'all' ? undefined : Number(to));
  if (meant.is === 'none') {
    return errorResult(groupId ? `I have no split group ${cutText(groupId, 80)}.` : 'I have no parts to talk with.');
  }
  if (meant.is === 'several') {
    const groups = meant.things.map(({ id, goal }) => ({ id, name: brief(goal, 80) }));
    return errorResult(severalText(to === 'all' ? to : `#${to}`, groups));
  }
  const group = meant.thing;
  const others = group.splits.filter(({ id }) => id !== split?.splitId);
  const targets = to === 'all' ? others : others.filter(({ idx }) => idx === to);
  if (targets.length === 0) {
    if (to === 'all') return errorResult(`Group ${group.id} has no other part.`);
    const isMe = group.splits.some(({ idx }) => idx === to);
    return errorResult(isMe ? 'That part is me.' : `Group ${group.id} has no part #${to}.`);
  }
  if (!message.text && !message.stop && !hasSettings(message)) {
    return errorResult('Say what: text, model, effort, temperature or stop.');
  }
  const teller = split ? `My other part ${labelOf(split)}` : 'My origin';
  const told = [];
  for (const part of targets) told.push(await tellPart(services, part, teller, message));
  const note = message.stop && message.text ? 'Nobody reads the text: stop ends the work.' : undefined;
  return dropUndefined({ ok: true, groupId: group.id, told, note });
}

/** Tells, changes or stops one part, and says what came of it. */
async function tellPart(services: Services, part: SplitPart, teller: string, message: Message) {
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
  const tuned = splits.tune(id, eachField({ model, effort, temperature }));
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

function settingsText({ model, effort, temperature }: Message): string {
  return [model, effort, temperature !== undefined && `temperature ${temperature}`].filter(Boolean).join(' · ');
}
