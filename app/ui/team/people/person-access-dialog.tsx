import { useEffect, useState } from 'preact/hooks';
import { humanId } from '../../../../common/ids.ts';
import type { PersonChatRow } from '../../../../common/methods/people.ts';
import type { DeviceView } from '../../../../common/records/device.ts';
import { maxAuditEntries, type Person } from '../../../../common/records/person.ts';
import { Button } from '../../controls/button.tsx';
import { EmptyState } from '../../controls/empty-state.tsx';
import { useLoad } from '../../controls/hooks/use-load.ts';
import { confirmDialog } from '../../controls/layers/ask.ts';
import { Dialog } from '../../controls/layers/dialog.tsx';
import { DialogActions } from '../../controls/layers/dialog-actions.tsx';
import { Group, SettingsGroup } from '../../controls/layout/group.tsx';
import { SettingsRow } from '../../controls/layout/settings-row.tsx';
import { MoreButton } from '../../controls/more-button.tsx';
import { runOrNotify } from '../../controls/notices/toasts.ts';
import { relativeTime } from '../../controls/time-texts.ts';
import { useOnThisPc } from '../../data/company-pcs.ts';
import { deviceList } from '../../data/devices.ts';
import { firstOf } from '../../data/load/first-of.ts';
import { deviceNames } from '../../data/namesakes.ts';
import { pcsOfColleague } from '../../data/whose-pcs.ts';
import { rpc } from '../../foundation/link/rpc.ts';
import { session } from '../../foundation/link/session.ts';
import { pcText } from '../../foundation/pc-text.ts';
import { goTo } from '../../foundation/routes/router.ts';
import { askRemoval } from '../../settings/devices/list/ask-removal.ts';
import { putPerson } from './change-person.ts';
import './person-access-dialog.css';

const historyAtOnce = 20;

/** A CEO on a phone or browser is a colleague there, and joins no chat that others have among themselves. */
const listedForColleague = pcText(
  'This list shows titles and members only. You cannot join chats from here. Their messages are stored on this PC, though.',
);
const listedForOwner =
  'This list shows titles and members only. All messages are stored on your PC, though: you can read them there without joining, for example through the search.';
const lossText = 'This device loses access at once.';
const personActionLabels: Record<string, string> = {
  created: 'Added',
  updated: 'Changed',
  invited: 'Invited',
  invite_closed: 'Invite withdrawn',
  join_requested: 'A device asked to join',
  joined: 'A device joined',
  join_declined: 'A device was declined',
  device_removed: 'A device was removed',
  revoked: 'Access removed',
  left: 'Left',
  chat_added: 'Added to a chat',
  chat_removed: 'Removed from a chat',
  owner_joined_chat: 'You joined a chat of theirs',
};

export function PersonAccessDialog({ person, onClose }: { person: Person; onClose(): void }) {
  const { id, name, devices = [], updatedAt } = person;
  const isColleague = session.value?.kind === 'person';
  const known = deviceList.use();
  const pcs = pcsOfColleague(id, known);
  const pcsNames = deviceNames(pcs);
  const isOpen = (deviceId: string) => known.some((device) => device.id === deviceId && device.status === 'online');
  const onThisPc = useOnThisPc();
  const chats = useLoad(() => rpc.call('people.chats', { id }), [id, updatedAt, devices.length]);
  const [count, setCount] = useState(historyAtOnce);
  const readHistory = () =>
    firstOf(
      (part) => rpc.call('people.audit', { id, ...part }),
      count,
      maxAuditEntries,
      (entry) => JSON.stringify(entry),
    );
  const { data: history, error: historyError, reload } = useLoad(readHistory, [id, updatedAt, devices.length]);
  useEffect(() => void (count > historyAtOnce && reload()), [count]);

  async function join(chat: PersonChatRow): Promise<void> {
    if (!(await joinChat(chat))) return;
    onClose();
    goTo.chat(chat.id);
  }

  return (
    <Dialog open class="person-access" title={`${name} · Access`} width={480} onClose={onClose}>
      <SettingsGroup title="Devices">
        {devices.map((device) => (
          <SettingsRow
            key={device.id}
            label={device.name}
            hint={
              isOpen(device.id)
                ? 'Seen just now'
                : device.lastSeenAt
                  ? `Seen${onThisPc} ${relativeTime(device.lastSeenAt)}`
                  : `Joined ${relativeTime(device.createdAt)}`
            }
          >
            <Button onClick={() => removeDevice(id, device)}>Remove</Button>
          </SettingsRow>
        ))}
        {pcs.map((pc) => (
          <SettingsRow key={pc.id} label={pcsNames.get(pc.id)} hint={`PC${pc.status === 'online' ? ' · Online' : ''}`}>
            <Button onClick={() => removePc(pc)}>Remove</Button>
          </SettingsRow>
        ))}
        {deviceList.error.value && <EmptyState>Their PCs could not be read.</EmptyState>}
        {devices.length + pcs.length === 0 && !deviceList.error.value && <EmptyState>No device yet.</EmptyState>}
      </SettingsGroup>
      <SettingsGroup title="Chats">
        {chats.data?.map((chat) => (
          <SettingsRow
            key={chat.id}
            label={chat.title || 'Untitled chat'}
            hint={`${chat.left ? 'Left · ' : ''}${chat.members.join(', ')}`}
          >
            {!isColleague && !chat.withOwner && !chat.direct && <Button onClick={() => join(chat)}>Join</Button>}
          </SettingsRow>
        ))}
        {!chats.data?.length && (
          <EmptyState>
            {chats.loading ? 'Loading…' : chats.error ? 'The chats could not be read.' : 'No chats yet.'}
          </EmptyState>
        )}
      </SettingsGroup>
      <small>{isColleague ? listedForColleague : listedForOwner}</small>
      {historyError && <EmptyState>The history could not be read.</EmptyState>}
      {history && history.items.length > 0 && (
        <Group title={`History${onThisPc}`}>
          <ul>
            {history.items.map(({ action, at }, index) => (
              <li key={index}>
                {personActionLabels[action] ?? action}
                <small>{relativeTime(at)}</small>
              </li>
            ))}
          </ul>
          {history.more && <MoreButton onClick={() => setCount(count + historyAtOnce)} />}
        </Group>
      )}
      <DialogActions>
        <Button large autofocus variant="primary" onClick={onClose}>
          Done
        </Button>
      </DialogActions>
    </Dialog>
  );
}

async function removePc(pc: DeviceView): Promise<void> {
  const { id, name } = pc;
  const removal = { title: `Remove ${name}?`, body: lossText, confirmLabel: 'Remove', through: name };
  await askRemoval(removal, [pc], deviceList.items.value, ({ also }) =>
    runOrNotify(async () => {
      const done = await rpc.call('devices.revoke', { id, also });
      await deviceList.reload();
      return done;
    }, 'Could not remove the device'),
  );
}

async function removeDevice(id: string, device: { id: string; name: string }): Promise<void> {
  const sure = await confirmDialog({
    title: `Remove ${device.name}?`,
    body: lossText,
    confirmLabel: 'Remove',
    danger: true,
  });
  if (sure)
    await runOrNotify(
      () => rpc.call('people.removeDevice', { id, deviceId: device.id }).then(putPerson),
      'Could not remove the device',
    );
}

async function joinChat({ id, title }: PersonChatRow): Promise<boolean> {
  const sure = await confirmDialog({
    title: `Join ${title || 'this chat'}?`,
    body: 'Its members see that you joined. Then you can read and write in it.',
    confirmLabel: 'Join',
  });
  return (
    sure &&
    Boolean(await runOrNotify(() => rpc.call('chats.members', { id, add: [humanId] }), 'Could not join the chat'))
  );
}
