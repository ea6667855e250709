import './access-screen.css';
import { AppMark } from '../controls/app-mark.tsx';
import { Button } from '../controls/button.tsx';
import { forgetPhone, hostedShell, phoneHostPort } from '../foundation/hosts.ts';
import { isSignedIn } from '../foundation/link/page-key.ts';
import { isOnPc } from '../foundation/platform.ts';
import { phoneCompanies, switchCompany } from '../phone/host-facts.ts';
import { accessRemovedText, readPersonMarker } from '../web-app/person-marker.ts';

export function AccessScreen({ removed }: { removed: boolean }) {
  return (
    <main class="access-screen">
      <div role="alert">
        <AppMark size={40} />
        <WayBack removed={removed} />
      </div>
    </main>
  );
}

function WayBack({ removed }: { removed: boolean }) {
  if (hostedShell) return <ConnectAgain />;
  const colleague = removed && readPersonMarker();
  if (colleague) return <AskTheCeo {...accessRemovedText(colleague)} />;
  if (phoneHostPort) return <LeaveTheCompany />;
  return removed ? <JoinAgain /> : <Connect />;
}

/** In the Android app, which may hold other companies. */
function LeaveTheCompany() {
  const others = phoneCompanies.value.filter(({ current }) => !current);
  return (
    <>
      <h1>This phone was removed.</h1>
      {others.length > 0 && <p id="other-companies">Switch to another company</p>}
      {others.map(({ id, name }) => (
        <Button key={id} large aria-describedby="other-companies" onClick={() => switchCompany(id)}>
          {name}
        </Button>
      ))}
      <Button variant="ghost" onClick={forgetPhone}>
        Forget this company
      </Button>
      <p>
        To connect it again, enter the Company ID from Settings › Devices on a device of the company, and accept there.
      </p>
    </>
  );
}

/** In the iPhone's app, which then asks for a code. */
function ConnectAgain() {
  return (
    <>
      <h1>This phone was removed.</h1>
      <p>
        The company no longer knows this iPhone. Connect it again with a code from Settings › Devices on a device of the
        company.
      </p>
      <Button large variant="primary" onClick={forgetPhone}>
        Connect again
      </Button>
    </>
  );
}

function AskTheCeo({ title, detail }: { title: string; detail: string }) {
  return (
    <>
      <h1>{title}</h1>
      <p>{detail}</p>
    </>
  );
}

function JoinAgain() {
  return (
    <>
      <h1>This phone was removed.</h1>
      <ScanTheCode to="To join again" />
    </>
  );
}

function ScanTheCode({ to }: { to: string }) {
  return (
    <p>
      {to}, open Settings › Devices on the PC, and scan the QR code there with this device, or open the address beside
      it.
    </p>
  );
}

function Connect() {
  return (
    <>
      <h1>This browser is not connected.</h1>
      {isOnPc ? (
        <p>
          Use Tamsel’s own window. Where it runs without one, open the whole address that it printed as it started: that
          signs you in, and is a new one after every start.
        </p>
      ) : (
        <ScanTheCode to="To connect it" />
      )}
      {isSignedIn.value && <p>Your drafts and unsent messages are kept until then.</p>}
    </>
  );
}
