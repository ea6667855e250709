import { useMemo } from 'preact/hooks';
import type { Settings } from '../../../../common/settings/settings.ts';
import { OwnAvatar } from '../../controls/avatars/agent-avatar.tsx';
import { Button } from '../../controls/button.tsx';
import { SettingsInput } from '../../controls/fields/settings-input.tsx';
import { useBusyAction } from '../../controls/hooks/use-busy-action.ts';
import { SettingsGroup } from '../../controls/layout/group.tsx';
import { SettingsRow } from '../../controls/layout/settings-row.tsx';
import { pickFiles } from '../../controls/pick-files.ts';
import { Select } from '../../controls/select/select.tsx';
import { uploadFile } from '../../data/files/upload-file.ts';
import { isLedTogether } from '../../data/organisation.ts';
import { updateSettings } from '../../data/settings.ts';
import { zoneLabel } from '../../data/zone-names.ts';
import { canCall, session } from '../../foundation/link/session.ts';
import { squareAvatarPng } from '../../team/profile/editor/square-avatar-png.ts';
import { saveSettings } from '../save-settings.ts';
import { settingLabel } from '../setting-rows.ts';
import { canEditSettings, settingsLockNote } from '../settings-lock.ts';

type Profile = Settings['profile'];

export function ProfileSection({ profile }: { profile: Profile }) {
  const editable = canEditSettings();
  const colleague = session.value?.kind === 'person';
  const lockNote = colleague ? 'Your name and title are set by the owner of the organisation' : settingsLockNote();
  return (
    <SettingsGroup title="Profile" hint={!editable && lockNote}>
      <PhotoRow avatarFileId={profile.avatarFileId} editable={editable} />
      <SettingsRow label={settingLabel('profile.name')}>
        <SettingsInput
          label={settingLabel('profile.name')}
          value={profile.name}
          disabled={!editable}
          onCommit={(name) => saveSettings({ profile: { name: name.trim() } })}
        />
      </SettingsRow>
      <SettingsRow
        label={settingLabel('profile.company')}
        hint={colleague ? 'Used by its agents' : 'Used by your agents'}
      >
        <SettingsInput
          label={settingLabel('profile.company')}
          value={profile.company}
          disabled={!editable}
          onCommit={(company) => saveSettings({ profile: { company: company.trim() } })}
        />
      </SettingsRow>
      {/* The owner's. */}
      {!colleague && <TimeZoneRow zone={profile.timezone} editable={editable} />}
    </SettingsGroup>
  );
}

function PhotoRow({ avatarFileId, editable }: Pick<Profile, 'avatarFileId'> & { editable: boolean }) {
  const [busy, run] = useBusyAction();
  const canUpload = canCall('files.upload');

  async function choose(): Promise<void> {
    const [file] = await pickFiles({ accept: 'image/*' });
    if (!file) return;
    await run(async () => {
      const { id } = await uploadFile(await squareAvatarPng(file), 'photo.png');
      await updateSettings({ profile: { avatarFileId: id } });
    }, 'Could not upload photo');
  }

  return (
    <SettingsRow
      label={settingLabel('profile.avatarFileId')}
      hint={editable && !canUpload && 'Uploading a photo needs file access on this device'}
    >
      <OwnAvatar size={36} />
      {editable && canUpload && (
        <Button busy={busy} onClick={choose}>
          Change
        </Button>
      )}
      {editable && (
        <Button
          variant="ghost"
          disabled={busy || !avatarFileId}
          onClick={() => saveSettings({ profile: { avatarFileId: null } })}
        >
          Remove
        </Button>
      )}
    </SettingsRow>
  );
}

function TimeZoneRow({ zone, editable }: { zone: string; editable: boolean }) {
  const options = useMemo(() => zoneOptions(zone), [zone]);
  return (
    <SettingsRow
      label={settingLabel('profile.timezone')}
      hint={`Calendars, routines and quiet hours go by it${isLedTogether.value ? ', for all who lead the company' : ''}`}
    >
      <Select
        native
        label={settingLabel('profile.timezone')}
        value={zone}
        options={options}
        disabled={!editable}
        onChange={(timezone) => saveSettings({ profile: { timezone } })}
      />
    </SettingsRow>
  );
}

/** The browser may not list the zone that is set: some have several names. */
function zoneOptions(zone: string) {
  const zones = new Set(['UTC', zone, ...Intl.supportedValuesOf('timeZone')]);
  return Array.from(zones, (value) => ({ value, label: zoneLabel(value) })).sort((a, b) =>
    a.label.localeCompare(b.label),
  );
}
