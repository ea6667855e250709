import { shownPcName } from '../../../../common/records/system-info.ts';
import { permissionCategories, trustSwitches } from '../../../../common/security/security-settings.ts';
import { trustAgreements } from '../../../../common/security/security-topics.ts';
import { useList } from '../../controls/hooks/use-list.ts';
import { SettingsGroup } from '../../controls/layout/group.tsx';
import { deviceList } from '../../data/devices.ts';
import { systemInfo } from '../../data/load/store-state.ts';
import { settingsValue } from '../../data/settings.ts';
import { feedbackAvailable } from '../../feedback/feedback-receiver.ts';
import { pcText } from '../../foundation/pc-text.ts';
import { isOnPc } from '../../foundation/platform.ts';
import { AllowedForGood } from './allowed-for-good.tsx';
import { currentSecurity } from './change-security.ts';
import { ChosenList } from './chosen-list.tsx';
import { SecurityHistory } from './history/security-history.tsx';
import { LibrarySharing } from './library-sharing.tsx';
import { ModeRow } from './mode-row.tsx';
import { WaitingRequests } from './requests/waiting-requests.tsx';
import { secureAgreements } from './rules/agreements.ts';
import { SwitchRow } from './switch-row.tsx';
import { TopicNote, TopicRow } from './topic-editor.tsx';
import type { TopicTexts } from './use-topic-texts.ts';
import { useTopicTexts } from './use-topic-texts.ts';
import './security-page.css';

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
            <ChosenList capability={capability} />
            <TopicNote texts={texts} topic={capability} />
          </SwitchRow>
        ))}
      </SettingsGroup>
      <SettingsGroup
        title="Agreements"
        hint="These are written agreements, not access controls. They do not override the switches above. Agents can suggest a change, but a person must apply it here."
      >
        {secureAgreements.map((topic) => (
          <TopicRow key={topic} texts={texts} topic={topic} />
        ))}
      </SettingsGroup>
    </>
  );
}

/** A member is asked before the company's PCs work on theirs. */
function OtherPcsRow() {
  const worksForCompany = useList(deviceList).data.some(({ joinedAs }) => joinedAs === 'employee');
  return <SwitchRow name="otherPcs" unset={worksForCompany ? 'ask' : undefined} />;
}
