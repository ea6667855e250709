import { useState } from 'preact/hooks';
import type { ChatExport } from '../../../../common/chats/answers.ts';
import { countOf } from '../../../../common/text/cut-text.ts';
import { Button } from '../../controls/button.tsx';
import { useBusyAction } from '../../controls/hooks/use-busy-action.ts';
import { SettingsRow } from '../../controls/layout/settings-row.tsx';
import { chatList } from '../../data/chats/chat-store.ts';
import { exportAllChats } from './export-all-chats.ts';
import { canPickFolder, pickFolder } from './folder-choice.ts';
import { openPcPath } from './open-pc-path.ts';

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
