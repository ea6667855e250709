// What stays of a step when its turn is over, for the tools that change something and ask nothing under a capability that
// would say so. An outsider's turn is held to it, and a new tool of this kind fails the test until it stands here.
import type { ToolContext } from '../../tools/tool-context.ts';
import type { Need, ToolDefinition } from '../../tools/tool-definition.ts';
import type { ToolEffect } from '../../tools/tool-effect.ts';
import { isOutsider } from '../../visibility/colleague-ids.ts';
import { colleagueView } from '../../visibility/colleague-turn.ts';

type LeftBehind =
  /** What it does ends with the turn, or it hands on to tools that are checked themselves. */
  | 'nothing'
  /** The tool holds it to what those people may change, and what stays is known as theirs. */
  | 'theirs'
  /** Something of theirs, and a bill where its effect says that it is paid for. */
  | 'bill'
  /** What the owner alone may order: how the agent works from then on, or that secrets leave the vault. */
  | 'owners';

// biome-ignore format: a table
export const leftBehind: Readonly<Record<string, LeftBehind>> = {
  'chat.create': 'theirs', 'chat.direct': 'theirs', 'chat.update': 'theirs', 'chat.edit': 'theirs',
  'chat.delete': 'theirs', 'chat.send': 'theirs', 'chat.notes.write': 'theirs',
  'chat.call': 'theirs', 'call.say': 'theirs', 'call.invite': 'theirs', 'call.leave': 'nothing',
  'tasks.add': 'theirs', 'tasks.update': 'theirs', 'tasks.remind': 'theirs', 'calendar.meeting': 'theirs',
  'memory.write': 'theirs', 'memory.forget': 'theirs',
  'devices.send_file': 'theirs', 'media.describe': 'theirs', 'media.segments': 'theirs', 'spend.note': 'theirs',
  'media.image': 'bill', 'media.speak': 'bill', 'media.music': 'bill', 'media.sound': 'bill', 'media.video': 'bill',
  'agents.split': 'nothing', 'agents.split_tell': 'nothing', 'agents.split_merge': 'theirs', 'context.fold': 'nothing',
  'tools.call': 'nothing', 'decide': 'nothing', 'subconscious': 'nothing',
  'browser.act': 'theirs', 'browser.batch': 'theirs', 'browser.eval': 'theirs',
  'agents.update': 'owners', 'skills.save': 'owners', 'skills.install': 'owners', 'model.set': 'owners',
  'secrets.export': 'owners',
};

/** Why an outsider's turn may not call the tool. */
export function refusedToOutsiders({ name }: Pick<ToolDefinition, 'name'>, context: ToolContext): string | undefined {
  const view = leftBehind[name] === 'owners' && viewOfOutsider(context);
  return view ? `${view.why}. This is the owner's alone to order: I go on without it.` : undefined;
}

/** What the gate is asked besides what the tool itself declares. */
export function billNeeds({ name }: Pick<ToolDefinition, 'name'>, effect: ToolEffect, context: ToolContext): Need[] {
  return leftBehind[name] === 'bill' && effect.paid && viewOfOutsider(context) ? [{ capability: 'money' }] : [];
}

function viewOfOutsider({ services, runId }: ToolContext) {
  const view = colleagueView(services, runId);
  return view?.people.some(isOutsider) ? view : undefined;
}
