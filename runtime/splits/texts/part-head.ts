import type { SplitGroup, SplitPart } from '../../../common/records/split.ts';
import { countOf, oneLine } from '../../../common/text/cut-text.ts';
import { dotted, joined } from '../../../common/text/wording.ts';
import { waitsForAccount, waitsForPlace } from '../parts/part-texts.ts';
import type { ModelSwitch, PartRunFacts } from './part-run-facts.ts';

/** A part in a line or two: how it stands, what it ran on, and where its branch is. `inline`: for another part. */
export function partHead(group: SplitGroup, part: SplitPart, facts: PartRunFacts, inline = false): string {
  const { idx, title, fork } = part;
  const fellBack = !inline && fork?.how === 'text';
  const head = [
    `### #${idx} ${oneLine(title)} – ${statusWords(part)}`,
    modelWords(part, facts),
    askedWords(part, facts),
    fellBack && ` · it started from my brief and a short text of my state, not as me`,
    fellBack && facts.pastWindow && ": my context did not fit its model's window with room to work",
    fellBack && '.',
  ];
  return joined('\n', [joined('', head), branchLine(group, part, inline)]);
}

/** How a group stands, by the states of its parts. */
export function groupHead({ id, goal }: SplitGroup, parts: readonly SplitPart[]): string {
  const states = ['done', 'failed', 'stopped', 'skipped', 'running', 'queued', 'pending'];
  const counts = states.flatMap((state) => {
    const count = parts.filter(({ status }) => status === state).length;
    return count > 0 ? `${count} ${state}` : [];
  });
  return `## ${oneLine(goal)} – ${countOf(parts.length, 'part')}: ${counts.join(', ')} (group ${id})`;
}

function statusWords({ status, error }: SplitPart): string {
  const why = error && ` – ${oneLine(error)}`;
  if (status === 'done') return status;
  if (status === 'failed') return `failed${why || ' – no reason given'}`;
  if (status === 'running') return 'still running';
  if (status === 'pending') return 'waiting';
  if (status !== 'queued') return `${status}${why || ''}`;
  if (error === waitsForPlace) {
    return 'waiting – all the parts I run at once are running; this one starts when one ends';
  }
  if (error === waitsForAccount) return 'waiting for an account';
  return why ? `waiting${why}` : 'not started yet';
}

function modelWords({ effort }: SplitPart, { run, switches }: PartRunFacts): string {
  if (!run?.model) return '';
  const [first] = switches;
  if (!first) return ` · ${dotted([run.model, run.effort])}`;
  const lastChosen = switches.findLastIndex(({ reason }) => reason === 'in-turn');
  const begun = first.from && dotted([first.from, lastChosen < 0 && (effort ?? run.effort)]);
  const steps = switches.map((change, index) => switchWords(change, index > lastChosen ? run.effort : undefined));
  return ` · ${joined(', ', [begun, ...steps])}`;
}

function switchWords({ from, to, reason, effort, steps, stalled }: ModelSwitch, runEffort?: string): string {
  const when = steps ? `after ${countOf(steps, 'step')}` : 'then';
  const where = reason !== 'in-turn' && from === to ? 'on another account' : dotted([to, effort ?? runEffort]);
  const causes = { 'in-turn': 'switched inside its turn', limit: 'usage limit' };
  const cause = causes[reason as keyof typeof causes];
  return `${when} ${where} (${cause ?? (stalled ? 'the engine stopped responding' : 'the engine was unavailable')})`;
}

/** Said when the part asked for a model by name and never ran on it. */
function askedWords({ model }: SplitPart, { run, switches }: PartRunFacts): string {
  const ran = [run?.model, ...switches.flatMap(({ from, to }) => [from, to])];
  if (!model?.includes(':') || !run?.model || ran.includes(model)) return '';
  const reason = switches.every((change) => change.reason !== 'in-turn') && run.route?.reason;
  return ` – asked ${model}${typeof reason === 'string' && reason ? `: ${reason}` : ''}`;
}

function branchLine(group: SplitGroup, { idx, status, branch }: SplitPart, inline: boolean): string {
  if (!branch?.name) return '';
  const { name, stat, merged } = branch;
  const named = `Branch ${name}${stat ? ` (${stat})` : ''}:`;
  const call = (action: string) => `agents.split_merge {"groupId":"${group.id}","idx":${idx},"action":"${action}"}`;
  if (merged === 'merged' || merged === 'discarded') return `${named} ${merged}.`;
  if (stat === 'no changes') return `Branch ${name}: no changes – nothing to merge.`;
  if (status === 'running' || status === 'queued') return `Branch ${name}: its own worktree (still working).`;
  if (inline) return `${named} its changes are on that branch, not in my folder (my origin merges it).`;
  if (merged === 'conflict') {
    return `${named} merging it conflicted – I merge it myself, or discard it with ${call('discard')}.`;
  }
  return `${named} I merge it into my folder with ${call('merge')}, or discard it ("action":"discard").`;
}
