import './access-screen.css';
import { AppMark } from '../controls/app-mark.tsx';
import { accessRemovedText, readPersonMarker } from '../foundation/boot/person-marker.ts';
import { token } from '../foundation/link/token.ts';

export function AccessScreen({ removed }: { removed: boolean }) {
  const colleague = removed && readPersonMarker();
  return (
    <main class="access-screen">
      <div role="alert">
        <AppMark size={40} />
        {colleague ? <AskTheCeo {...accessRemovedText(colleague)} /> : <OpenTheAddress removed={removed} />}
      </div>
    </main>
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

function OpenTheAddress({ removed }: { removed: boolean }) {
  return (
    <>
      <h1>{removed ? 'This phone was removed.' : 'This browser is not connected.'}</h1>
      <p>
        On the computer where Tamsel runs, open the whole address that <code>npm start</code> printed. It signs you in,
        and it is a new one after every start.
      </p>
      {token.value && !removed && <p>Your drafts and unsent messages are kept until then.</p>}
    </>
  );
}
