import type { Agent } from '../../../../common/records/agent.ts';
import { oneLine } from '../../../../common/text/cut-text.ts';
import { section } from '../../../../common/text/wording.ts';
import { hourMs, minuteMs } from '../../../../common/time/durations.ts';
import { pathKey, pathParts } from '../../../../machine/files/path-keys.ts';
import type { Services } from '../../../services.ts';
import type { FileChange } from '../../../turns/presence/work-presence.ts';
import { lookUp } from '../look-up.ts';
import { pathInside, shortPath } from './short-path.ts';

const heading = '## Working nearby';
const maxLines = 3;
const maxChars = 300;
const maxFilesNamed = 2;

/** Who else is editing the agent's files. Reading it uses up the notes that waited for the agent. */
export function workNearbySection(services: Services, agent: Agent): string {
  const shown: string[] = [];
  for (const line of lookUp(services, () => nearbyLines(services, agent)) ?? []) {
    if (shown.length < maxLines && section(heading, [...shown, line]).length <= maxChars) shown.push(line);
  }
  return section(heading, shown);
}

function nearbyLines({ paths, clock, workPresence: presence }: Services, agent: Agent): string[] {
  const { ledger } = presence;
  const folder = presence.realDir(presence.cwdFor(agent));
  const roots = [folder, presence.realDir(paths.workspace)];
  const short = ({ file }: { file: string }) => oneLine(shortPath(file, roots));
  const touched = new Set(ledger.touchedBy(agent.id).map(({ key }) => key));
  const nearby = ledger
    .recentChanges(agent.id)
    .filter(({ key, file }) => touched.has(key) || isInCheckout(folder, file));

  // Taken last: a look-up that fails must not lose them.
  const notes = ledger.takeNotes(agent.id);
  const unnoted = nearby.filter((change) => !notes.some((note) => sameEdit(note, change)));
  const changeLines = byAgent(unnoted).map((changes) => {
    const [{ agentName, at, runId }] = changes;
    const more = changes.length > maxFilesNamed ? ` +${changes.length - maxFilesNamed} more` : '';
    const files = changes.slice(0, maxFilesNamed).map(short).join(', ') + more;
    const age = ageText(clock.now() - at);
    return ledger.isRunning(runId)
      ? `${agentName} is editing ${files} (${age}, still working).`
      : `${agentName} edited ${files} (${age}).`;
  });
  return [
    ...notes.map(
      (note) => `${note.agentName} also changed ${short(note)} while I worked on it – I check before I continue.`,
    ),
    ...changeLines,
  ];
}

/** A worktree below the folder is a copy of its own. */
function isInCheckout(folder: string, file: string): boolean {
  const parts = pathParts(pathKey(pathInside(folder, file)));
  return parts.length > 0 && !parts.slice(0, -1).includes('.worktrees');
}

/** Each agent's changes, one for each file. */
function byAgent(changes: FileChange[]): [FileChange, ...FileChange[]][] {
  const groups = new Map<string, [FileChange, ...FileChange[]]>();
  for (const change of changes) {
    const group = groups.get(change.agentId);
    if (!group) groups.set(change.agentId, [change]);
    else if (!group.some((earlier) => sameEdit(earlier, change))) group.push(change);
  }
  return [...groups.values()];
}

function sameEdit(a: Pick<FileChange, 'agentId' | 'key'>, b: FileChange): boolean {
  return a.agentId === b.agentId && a.key === b.key;
}

function ageText(ms: number): string {
  if (ms < minuteMs) return 'just now';
  return ms < hourMs ? `${Math.floor(ms / minuteMs)} min ago` : `${Math.floor(ms / hourMs)} h ago`;
}
