import { phoneOverHttp } from '../../../../../common/devices/phone-over-http.ts';
import { installOffered, isStandalone, promptInstall } from '../../../boot/install-prompt.ts';
import { Button } from '../../../controls/button.tsx';
import { useBusyAction } from '../../../controls/hooks/use-busy-action.ts';
import { SettingsGroup } from '../../../controls/layout/group.tsx';
import { SettingsRow } from '../../../controls/layout/settings-row.tsx';
import { forgetPhone, hostedShell, phoneHostPort } from '../../../foundation/hosts.ts';
import { compactLayout } from '../../../foundation/layout.ts';
import { session } from '../../../foundation/link/session.ts';
import { secretsAllowed } from '../../../foundation/platform.ts';
import { HttpsSteps } from '../pairing/https-steps.tsx';
import { NotificationsRow } from './notifications-row.tsx';

const inPhoneApp = phoneHostPort !== undefined || hostedShell !== undefined;
/** Said by a phone app that lets agents read files on the phone. */
const sharesFiles = navigator.userAgent.includes('TamselSharedFiles/1');

/** What belongs to the phone or browser that shows this page. */
export function ThisDeviceSection() {
  return (
    <SettingsGroup id="settings-this-device" title={compactLayout.value || inPhoneApp ? 'This phone' : 'This browser'}>
      {!inPhoneApp && !isStandalone() && <InstallRow />}
      <NotificationsRow />
      {!inPhoneApp && !secretsAllowed && (
        <SettingsRow
          label="Connection"
          hint="Not encrypted (plain http): others in this network could read along. So files and secrets on the PC stay closed here."
          below={<HttpsWay />}
        />
      )}
      {hostedShell && (
        <SettingsRow
          label="Phone use"
          hint="On an iPhone, agents can’t use your other apps – iOS lets no app do that. Chats, tasks, notifications and the microphone work here."
        />
      )}
      {sharesFiles && (
        <SettingsRow label="Shared files" hint="Allow or stop file access and see recent requests on this phone">
          <Button onClick={() => location.assign('tamsel-app:shared-files')}>Manage</Button>
        </SettingsRow>
      )}
      {inPhoneApp && (
        <SettingsRow
          label="Forget this phone"
          hint="Signs this phone out of this company · joining again needs a code and Accept on a device of the company"
        >
          <Button danger onClick={forgetPhone}>
            Forget
          </Button>
        </SettingsRow>
      )}
    </SettingsGroup>
  );
}

function HttpsWay() {
  const { kind, secureUrl } = session.value ?? {};
  if (secureUrl) return <a href={secureUrl}>Open {secureUrl}</a>;
  return kind === 'person' ? <small>{phoneOverHttp}</small> : <HttpsSteps port={location.port} />;
}

function InstallRow() {
  const [busy, run] = useBusyAction();
  if (!installOffered.value)
    return <SettingsRow label="Install app" hint="Use “Add to Home Screen” in the browser menu" />;
  return (
    <SettingsRow label="Install app">
      <Button busy={busy} onClick={() => run(promptInstall, 'Could not install')}>
        Install
      </Button>
    </SettingsRow>
  );
}
