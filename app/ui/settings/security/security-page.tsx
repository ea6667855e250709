import './security-page.css';
import type { ComponentChildren } from 'preact';
import type { LastingGrant } from '../../../../common/records/lasting-grant.ts';
import { shownPcName } from '../../../../common/records/system-info.ts';
import { hasPlaces } from '../../../../common/security/open-places.ts';
import { modeCards } from '../../../../common/security/security-modes.ts';
import {
  permissionCategories,
  permissionLabels,
  type SecurityMode,
  securityModes,
} from '../../../../common/security/security-settings.ts';
import { topicsApart, trustAgreements, trustSwitches } from '../../../../common/security/security-topics.ts';
import { Button } from '../../controls/button.tsx';
import { Segmented } from '../../controls/choices/segmented.tsx';
import { Switch } from '../../controls/choices/switch.tsx';
import { useBusyAction } from '../../controls/hooks/use-busy-action.ts';
import { useList } from '../../controls/hooks/use-list.ts';
import { SettingsGroup } from '../../controls/layout/group.tsx';
import { SettingsRow } from '../../controls/layout/settings-row.tsx';
import { companyPcs } from '../../data/company-pcs.ts';
import { deviceList } from '../../data/devices.ts';
import { liveList } from '../../data/live-list.ts';
import { systemInfo } from '../../data/load/store-state.ts';
import { settingsValue, updateSettings } from '../../data/settings.ts';
import { feedbackAvailable } from '../../feedback/feedback-receiver.ts';
import { rpc } from '../../foundation/link/rpc.ts';
import { canCall } from '../../foundation/link/session.ts';
import { pcText } from '../../foundation/pc-text.ts';
import { isOnPc } from '../../foundation/platform.ts';
import { ListState } from '../list-state.tsx';
import { settingLabel } from '../setting-rows.ts';
import { canEditSettings, settingsLockNote } from '../settings-lock.ts';
import { changeMode, changeSecurity, currentSecurity } from './change-security.ts';
import { ChosenList } from './chosen-list.tsx';
import { FocusArea, LockButton, useGuardedChange } from './guarded-change.tsx';
import { SecurityHistory } from './history/security-history.tsx';
import { WaitingRequests } from './requests/waiting-requests.tsx';
import { modeQuestions, questionBefore } from './rules/agreements.ts';
import {
  closedMoneyHint,
  modeHints,
  optionLabel,
  type SwitchKey,
  switchHint,
  switchOptions,
  switchValue,
} from './rules/switches.ts';
import { TopicNote, TopicRow } from './topic-editor.tsx';
import { type TopicTexts, useTopicTexts } from './use-topic-texts.ts';

const grantList = liveList({ method: 'security.grants', reread: ['task.upserted', 'person.upserted'] });
const sharingHint =
  'Each text is checked for secrets, paths, e-mail addresses and internal names first; what fails a check stays here. Off: nothing is shared, the agents still read the library.';

export function SecurityPage() {
  const section = currentSecurity();
  const { mode } = section;
  const texts = useTopicTexts(mode);
  if (!settingsValue.value) return null;
  const shared = settingsValue.value.library?.publish !== false;
  const pcName = shownPcName(systemInfo.value);
  return (
    <>
      <SettingsGroup
        title={pcText('This PC') + (isOnPc && pcName ? ` – ${pcName}` : '')}
        hint={pcText(
          'Each of your PCs keeps its own security mode and switches; these count for everything agents do on this PC',
        )}
      >
        <ModeRow mode={mode} />
        <OtherPcsRow />
        <SwitchRow name="pcUse" />
        {mode === 'trust' && feedbackAvailable() && <SwitchRow name="feedback" />}
      </SettingsGroup>
      {mode === 'trust' ? <TrustAgreements texts={texts} /> : <SecureSections texts={texts} />}
      <AllowedForGood />
      {systemInfo.value?.library && <LibrarySharing shared={shared} />}
      <SecurityHistory changeToken={JSON.stringify([section, shared])} texts={texts.entries} />
      <WaitingRequests />
    </>
  );
}

function TrustAgreements({ texts }: { texts: TopicTexts }) {
  return (
    <SettingsGroup
      title="Agreements"
      hint="These are written agreements, not access controls. The app enforces the switches separately; written agreements cannot override them. Your team changes a text only when you clearly want it."
    >
      {trustAgreements.map((topic) => {
        const name = trustSwitches.find((key) => key === topic);
        if (!name) return <TopicRow key={topic} texts={texts} topic={topic} />;
        return (
          <SwitchRow key={topic} name={name}>
            <TopicNote texts={texts} topic={topic} />
          </SwitchRow>
        );
      })}
    </SettingsGroup>
  );
}

function SecureSections({ texts }: { texts: TopicTexts }) {
  return (
    <>
      <SettingsGroup
        title="What the team does on its own"
        hint="Its own folders are always open. For what you set to Ask, the app asks you first – once, always for that setting, or always for that place."
      >
        {permissionCategories.map((capability) => (
          <SwitchRow key={capability} name={capability}>
            {hasPlaces(capability) && <ChosenList capability={capability} />}
            <TopicNote texts={texts} topic={capability} />
          </SwitchRow>
        ))}
      </SettingsGroup>
      <SettingsGroup
        title="Agreements"
        hint="These are written agreements, not access controls. They do not override the switches above. Agents can suggest a change, but a person must apply it here."
      >
        {topicsApart.map((topic) => (
          <TopicRow key={topic} texts={texts} topic={topic} />
        ))}
      </SettingsGroup>
    </>
  );
}

/** A member is asked before the company's PCs work on theirs. */
function OtherPcsRow() {
  const worksForCompany = companyPcs(useList(deviceList).data).some(({ joinedAs }) => joinedAs === 'employee');
  return <SwitchRow name="otherPcs" unset={worksForCompany ? 'ask' : undefined} />;
}

/** What "Always" has opened beside the switches above, and what apps' tools were said to cost. */
function AllowedForGood() {
  const { data: grants, error, loading, reload } = useList(grantList);
  if (!canCall('security.grants')) return null;
  return (
    <SettingsGroup
      title="Kept answers"
      hint='What you answered with "Always" for a login, a connected app or other people, and whether a tool costs money. Once it is taken back, you are asked again, unless it says what else allows the same.'
    >
      <ListState loading={loading} error={error} empty={grants.length === 0}>
        Nothing yet.
      </ListState>
      {grants.map((grant) => (
        <GrantRow key={grant.id} grant={grant} onTakenBack={reload} />
      ))}
    </SettingsGroup>
  );
}

function GrantRow({ grant: { id, title, detail }, onTakenBack }: { grant: LastingGrant; onTakenBack(): unknown }) {
  const [busy, run] = useBusyAction();
  const takeBack = () =>
    run(async () => {
      await rpc.call('security.takeBack', { id });
      await onTakenBack();
    }, 'Could not take it back');
  return (
    <SettingsRow label={title} hint={detail}>
      {canCall('security.takeBack') && (
        <Button variant="ghost" busy={busy} aria-label={`Take back: ${title}`} onClick={takeBack}>
          Take back
        </Button>
      )}
    </SettingsRow>
  );
}

function LibrarySharing({ shared }: { shared: boolean }) {
  const [, run] = useBusyAction();
  const turn = (publish: boolean) =>
    run(() => updateSettings({ library: { publish } }), 'Could not change the sharing');
  return (
    <SettingsGroup
      title="Public library"
      hint="Skills and notes your agents find worth sharing go to the public library on GitHub for everyone (public, CC0)"
    >
      <SettingsRow label={settingLabel('library.publish')} hint={canEditSettings() ? sharingHint : settingsLockNote()}>
        {canEditSettings() ? (
          <Switch label={settingLabel('library.publish')} checked={shared} onChange={turn} />
        ) : (
          <span class="muted">{shared ? 'On' : 'Off'}</span>
        )}
      </SettingsRow>
    </SettingsGroup>
  );
}

function ModeRow({ mode }: { mode: SecurityMode }) {
  const guard = useGuardedChange(true);
  const [busy, run] = useBusyAction();

  if (!canEditSettings())
    return (
      <SettingsRow label="Mode" hint={settingsLockNote()}>
        <span class="muted">{modeCards[mode].title}</span>
      </SettingsRow>
    );

  async function choose(target: SecurityMode): Promise<void> {
    await run(() => changeMode(target), 'Could not change the mode');
    guard.lock();
  }

  const options = securityModes.map((value) => ({
    value,
    label: `${value === mode ? '✓ ' : ''}${modeCards[value].title}`,
  }));
  const hint = guard.state === 'confirm' ? <span role="alert">{modeQuestions[mode]}</span> : modeHints[mode];
  return (
    <SettingsRow label="Mode" hint={hint} reserve={2}>
      <FocusArea class="guarded" onLeave={() => busy || guard.lock()}>
        <Segmented
          label="Mode"
          value={mode}
          options={options}
          disabled={busy || guard.state !== 'open'}
          onChange={choose}
        />
        <LockButton guard={guard} busy={busy} />
      </FocusArea>
    </SettingsRow>
  );
}

interface SwitchRowProps {
  name: SwitchKey;
  /** What holds until the person chooses, where that is not the same on every PC. */
  unset?: string;
  /** They stand under the switch. */
  children?: ComponentChildren;
}

function SwitchRow({ name, unset, children }: SwitchRowProps) {
  const section = currentSecurity();
  const { mode } = section;
  const label = pcText(permissionLabels[name]);
  const value = (section[name] === undefined && unset) || switchValue(section, name);
  const closed = name === 'money' && mode === 'secure';
  const guard = useGuardedChange(name === 'money');

  if (closed || !canEditSettings())
    return (
      <SettingsRow label={label} hint={closed ? closedMoneyHint : switchHint(mode, name, value)} below={children}>
        <span class="muted">{closed ? 'Closed in Secure mode' : optionLabel(name, value)}</span>
      </SettingsRow>
    );

  function choose(chosen: string): void {
    void changeSecurity({ [name]: chosen });
    guard.lock();
  }

  const confirming = guard.state === 'confirm';
  const hint = confirming ? <span role="alert">{questionBefore(mode, 'money')}</span> : switchHint(mode, name, value);
  return (
    <SettingsRow label={label} hint={hint} below={children}>
      <FocusArea class="guarded" onLeave={guard.lock}>
        <Segmented
          label={label}
          value={value}
          options={switchOptions(name)}
          disabled={guard.state !== 'open'}
          onChange={choose}
        />
        <LockButton guard={guard} />
      </FocusArea>
    </SettingsRow>
  );
}
