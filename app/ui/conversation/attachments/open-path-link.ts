import { looksLikeFolder, networkHostOf, parsePath, pathBaseName } from '../../../../common/paths/pc-path.ts';
import { confirmDialog } from '../../controls/layers/ask.ts';
import { runOrNotify } from '../../controls/notices/toasts.ts';
import { systemInfo } from '../../data/load/store-state.ts';
import { allAgentsById } from '../../data/organisation.ts';
import { rpc } from '../../foundation/link/rpc.ts';
import { canCall, session } from '../../foundation/link/session.ts';
import { openAttachment } from './open-attachment.ts';

const noPcAccessText =
  "Files on the PC open from the owner's PC or phone over a secure connection; this one has no access to them.";

const allowedHosts = new Set<string>();

/** Shows a copy of a file that a text names. Nothing is ever started: a folder is only shown on this PC. */
export async function openPathLink(text: string, authorId = ''): Promise<void> {
  const path = parsePath(text);
  if (!path) return;
  await runOrNotify(
    async () => {
      if (!canCall('files.uploadPath')) throw new Error(noPcAccessText);
      if (await mayReach(path)) await open(path, authorId);
    },
    `Could not open ${pathBaseName(path)}`,
  );
}

async function open(path: string, authorId: string): Promise<void> {
  try {
    const { id, name, mime, size } = await copyOf(path, allAgentsById.peek().get(authorId)?.deviceId);
    openAttachment({ fileId: id, name, mime, size });
  } catch (error) {
    if (!looksLikeFolder(path) || session.peek()?.kind !== 'owner' || !canCall('files.openPath')) throw error;
    await rpc.call('files.openPath', { path, reveal: true, anywhere: true });
  }
}

/** From the author's PC first; when this one lacks the file too, the first failure counts. */
function copyOf(path: string, device: string | undefined) {
  const here = () => rpc.call('files.uploadPath', { path });
  if (!device || device === systemInfo.peek()?.deviceId) return here();
  return rpc.call('files.uploadPath', { path, device }).catch((first) => here().catch(() => Promise.reject(first)));
}

async function mayReach(path: string): Promise<boolean> {
  const host = networkHostOf(path);
  if (!host || allowedHosts.has(host)) return true;
  const allowed = await confirmDialog({
    title: `Open files on ${host}?`,
    body: `${host} is another computer on the network. To open the file, this PC signs in to it. Tamsel asks once for each such computer.`,
    confirmLabel: 'Open',
    careful: true,
  });
  if (allowed) allowedHosts.add(host);
  return allowed;
}
