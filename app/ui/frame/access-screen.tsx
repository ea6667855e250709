import './access-screen.css';
import { AppMark } from '../controls/app-mark.tsx';
import { token } from '../foundation/link/token.ts';

export function AccessScreen({ removed }: { removed: boolean }) {
  return (
    <main class="access-screen">
      <div role="alert">
        <AppMark size={40} />
        <h1>{removed ? 'This phone was removed.' : 'This browser is not connected.'}</h1>
        <p>
          On the computer where Tamsel runs, open the whole address that <code>npm start</code> printed. It signs you
          in, and it is a new one after every start.
        </p>
        {token.value && !removed && <p>Your drafts and unsent messages are kept until then.</p>}
      </div>
    </main>
  );
}
