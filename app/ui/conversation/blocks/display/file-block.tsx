import type { BlockOf } from '../../../../../common/blocks/block.ts';
import { networkHostOf, parsePath, pathBaseName } from '../../../../../common/paths/pc-path.ts';
import { attachmentOf } from '../../../../../common/records/message.ts';
import { Button } from '../../../controls/button.tsx';
import { useBusyAction } from '../../../controls/hooks/use-busy-action.ts';
import { Icon } from '../../../controls/icon.tsx';
import { InlineMarkdown } from '../../../controls/markdown/markdown-view.tsx';
import { writtenAround } from '../../../controls/written-around.ts';
import { needsHttps, opensOverHttps } from '../../../foundation/link/needs-https.ts';
import { rpc } from '../../../foundation/link/rpc.ts';
import { canCall } from '../../../foundation/link/session.ts';
import { isPcWindow } from '../../../foundation/platform.ts';
import { visibleName } from '../../attachments/file-chip.tsx';
import { openAttachment } from '../../attachments/open-attachment.ts';
import { openPathLink, revealPathLink } from '../../attachments/open-path-link.ts';
import { SaveFileButton } from '../media/media-notes.tsx';

export function FileBlock({ path = '', fileId, label, note }: BlockOf<'file'>) {
  const [busy, run] = useBusyAction();
  const ownName = visibleName(pathBaseName(path));
  const name = label ?? (ownName || 'File');
  const pcPath = parsePath(path);
  const isClosed = !fileId && opensOverHttps('files.readPath');
  const open = (event: Event) =>
    run(async () => {
      if (pcPath && (!fileId || canCall('files.readPath'))) await openPathLink(pcPath, writtenAround(event));
      else if (fileId && isPcWindow) await rpc.call('files.open', { id: fileId, name: ownName || undefined });
      else if (fileId) await openStored(fileId, ownName);
    }, "Couldn't open the file");
  const reveal = (event: Event) => run(() => revealPathLink(path, writtenAround(event)), "Couldn't open the file");
  return (
    <div class="tile">
      <div class="line wrap">
        <Icon name="file" size={20} />
        <div class="grow">
          <b title={isPcWindow ? path : name}>{name}</b>
          {ownName !== name && <small>{ownName}</small>}
          {note && (
            <small>
              <InlineMarkdown text={note} />
            </small>
          )}
          {isClosed && <small>{needsHttps('Opening it')}</small>}
        </div>
        <div class="line wrap">
          {(fileId || (pcPath && !isClosed)) && (
            <Button disabled={busy} onClick={open}>
              Open
            </Button>
          )}
          {isPcWindow && pcPath && !networkHostOf(pcPath) && (
            <Button disabled={busy} onClick={reveal}>
              Show in folder
            </Button>
          )}
          {!isPcWindow && fileId && <SaveFileButton fileId={fileId} name={ownName} />}
        </div>
      </div>
    </div>
  );
}

/** The copy that the company keeps shows to whoever reads the chat, also where the PC's own files are closed. */
async function openStored(fileId: string, name: string): Promise<void> {
  const file = await rpc.call('files.get', { id: fileId });
  openAttachment(attachmentOf({ ...file, name: name || file.name }));
}
