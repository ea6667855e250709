import { throwUnavailable } from '../../../common/errors.ts';
import type { FilesMade } from '../../../common/records/device.ts';
import type { PathEntry } from '../../../common/records/path.ts';
import { secondMs } from '../../../common/time/durations.ts';
import { waitAtMost } from '../../../common/time/wait-at-most.ts';
import type { Services } from '../../services.ts';
import { pathAnswers } from '../../sync/far/paths/path-ops.ts';
import { sentBy } from '../../turns/ledger/context-item.ts';

type Needs = Pick<Services, 'db' | 'devices' | 'agents' | 'agentCore' | 'pcs' | 'sync'>;

const [mostFolders, mostFiles] = [60, 500];
const answerMs = 5 * secondMs;
/** All PCs have the skills in the workspace, and each makes the others for itself. */
const leftOut = /^(agents\/[^/]+\/)?skills$|(^|\/)(\.[^/]*|node_modules|__pycache__)$/;

/**
 * What another of the person's PCs holds and no other one: stored files, and what agents have made in the workspace there, but
 * for home projects, which their PCs keep alike. Of one that cannot be reached, agents' records tell which files they wrote.
 */
export async function filesMadeThere(
  services: Needs,
  pcId: string,
  /** PCs that are removed along with it: what they have is lost as well. */
  also: readonly string[] = [],
): Promise<FilesMade> {
  const { pcs, devices, sync } = services;
  const going = [pcId, ...also].filter((id) => pcs.isOwnPc(id));
  const online = going.filter((id) => devices.isOnline(id));
  const look = async (id: string) => {
    const hasSaid = await waitAtMost(answerMs, sync.gatherer.ask(id)).catch(() => false);
    if (!hasSaid) sync.elsewhere.answered(id, sync.elsewhere.all());
  };
  const [found] = await Promise.all([
    online.includes(pcId) ? filesThere(services, pcId).catch(() => undefined) : undefined,
    online.length > 0
      ? Promise.all(online.map(look))
      : waitAtMost(answerMs, sync.elsewhere.lookThrough()).catch(() => false),
  ]);
  const stored = sync.elsewhere.aloneOn(...going).length;
  const files = going.includes(pcId) ? (found ?? writtenThere(services, pcId)) : [];
  return { files, stored, isThere: found !== undefined };
}

async function filesThere({ devices, agents, agentCore }: Needs, pcId: string): Promise<FilesMade['files']> {
  const unread = () => throwUnavailable('That PC did not say what lies there.');
  const ask = (op: 'root' | 'list', path?: string) =>
    devices.call(pcId, 'files.path', { op, path, by: { person: true } }, { timeoutMs: answerMs });
  const { workspace: root } = pathAnswers.root(await ask('root')) ?? unread();
  const alike = new Set(agents.list().flatMap(({ id }) => agentCore.homes.stored(id) ?? []));
  const files: FilesMade['files'] = [];
  const folders: Pick<PathEntry, 'path' | 'name'>[] = [{ path: root, name: '' }];
  for (let asked = 0; asked < mostFolders && files.length < mostFiles; asked++) {
    const folder = folders.shift();
    if (!folder) break;
    const { entries } = pathAnswers.list(await ask('list', folder.path)) ?? unread();
    for (const { name: last, path, folder: isFolder } of entries) {
      const name = folder.name ? `${folder.name}/${last}` : last;
      if (leftOut.test(name) || alike.has(path)) continue;
      (isFolder ? folders : files).push({ path, name });
    }
  }
  return files.slice(0, mostFiles);
}

function writtenThere({ db }: Needs, pcId: string): FilesMade['files'] {
  const start = 'files.write: Write ';
  const sql = `SELECT title FROM context_items WHERE ${sentBy} = :pcId AND kind = 'tool' AND title GLOB '${start}*'
    GROUP BY title ORDER BY max(created_at) DESC LIMIT ${mostFiles}`;
  return db.all<{ title: string }>(sql, { pcId }).map(({ title }) => ({ name: title.slice(start.length) }));
}
