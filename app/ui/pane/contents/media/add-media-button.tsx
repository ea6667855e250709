import { IconButton } from '../../../controls/button.tsx';
import { useBusyAction } from '../../../controls/hooks/use-busy-action.ts';
import { runOrNotify } from '../../../controls/notices/toasts.ts';
import { pickFiles } from '../../../controls/pick-files.ts';
import { uploadAttachment, uploadRecordingFile } from '../../../data/files/upload-file.ts';
import { onPhone } from '../../../foundation/layout.ts';
import { rpc } from '../../../foundation/link/rpc.ts';

const phoneTag = 'from phone';

export function AddMediaButton() {
  const [busy, run] = useBusyAction();
  async function add(): Promise<void> {
    const files = await pickFiles({ multiple: true });
    await run(async () => {
      for (const file of files) await runOrNotify(() => addMediaFile(file), `Couldn't add ${file.name}`);
    });
  }
  return <IconButton icon="plus" label={busy ? 'Adding files' : 'Add files'} busy={busy} onClick={add} />;
}

async function addMediaFile(file: File): Promise<void> {
  const isRecording = /^(audio|video)\//.test(file.type);
  const { fileId } = await (isRecording ? uploadRecordingFile : uploadAttachment)(file, file.name);
  await rpc.call('media.keep', { fileId });
  if (!onPhone()) return;
  const [{ tags = [] } = {}] = await rpc.call('media.list', { fileIds: [fileId] });
  if (!tags.includes(phoneTag)) await rpc.call('media.describe', { fileId, tags: [...tags, phoneTag] });
}
