import { useState } from 'preact/hooks';
import { batchesOf } from '../../../../common/batches.ts';
import type { ChatExport } from '../../../../common/chats/method-answers.ts';
import { countOf } from '../../../../common/text/cut-text.ts';
import { Button } from '../../controls/button.tsx';
import { useBusyAction } from '../../controls/hooks/use-busy-action.ts';
import { SettingsRow } from '../../controls/layout/settings-row.tsx';
import { chatList } from '../../data/chats/chat-store.ts';
import { rpc } from '../../foundation/link/rpc.ts';
import { canPickFolder, pickFolder } from './folder-choice.ts';
import { openPcPath } from './open-pc-path.ts';

const perCall = 500;

export function ChatExportRow() {
  const [done, setDone] = useState<ChatExport>();
  const [busy, run] = useBusyAction();
  const ids = chatList.value.filter(({ settings }) => !settings.system).map(({ id }) => id);

  const exportTo = (dir?: string) => run(async () => setDone(await exportAllChats(ids, dir)));
  async function chooseAndExport(): Promise<void> {
    const dir = await pickFolder('chats');
    if (dir) await exportTo(dir);
  }

  return (
    <SettingsRow
      label="Export chats"
      hint={done ? exportText(done) : 'Readable chat folders with messages and files; not a backup'}
    >
      <Button variant="ghost" disabled={!done} onClick={() => done && openPcPath(done.dir)}>
        Show in folder
      </Button>
      {canPickFolder && (
        <Button disabled={busy || ids.length === 0} onClick={chooseAndExport}>
          Export to…
        </Button>
      )}
      <Button busy={busy} disabled={ids.length === 0} onClick={() => exportTo()}>
        Export
      </Button>
    </SettingsRow>
  );
}

function exportText({ chats, messages, files }: ChatExport): string {
  return `Exported ${countOf(chats, 'chat')} · ${countOf(messages, 'message')} · ${countOf(files, 'file')}`;
}

/** The first answer's folder takes all the others. */
async function exportAllChats(ids: readonly string[], chosen?: string): Promise<ChatExport> {
  const total = { dir: chosen, chats: 0, messages: 0, files: 0 };
  for (const conversationIds of batchesOf(ids, perCall)) {
    const part = await rpc.call('chats.export', { conversationIds, dir: total.dir });
    total.dir = part.dir;
    for (const count of ['chats', 'messages', 'files'] as const) total[count] += part[count];
  }
  return { ...total, dir: total.dir ?? '' };
}
