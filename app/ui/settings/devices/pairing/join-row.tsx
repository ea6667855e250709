import '../devices.css';
import { useState } from 'preact/hooks';
import { groupDigits, isNineDigitCode, pairCodeDigits, placeDigits } from '../../../../../common/devices/pair-code.ts';
import { errorText } from '../../../../../common/errors.ts';
import type { OutgoingRequest } from '../../../../../common/records/pairing.ts';
import { openLeftCompany } from '../../../companies/change-company.ts';
import { Button } from '../../../controls/button.tsx';
import { useBusyAction } from '../../../controls/hooks/use-busy-action.ts';
import { SettingsRow } from '../../../controls/layout/settings-row.tsx';
import { runOrNotify } from '../../../controls/notices/toasts.ts';
import { settingsValue } from '../../../data/settings.ts';
import { rpc } from '../../../foundation/link/rpc.ts';
import { errorDetails } from '../../../foundation/link/rpc-error.ts';
import { isOnPc } from '../../../foundation/platform.ts';
import { MatchCode } from './match-code.tsx';
import { joinsAsHint, outgoingTexts } from './outgoing-texts.ts';
import { ProposedName } from './proposed-name.tsx';

const defaultHint = `My ID of your other PC makes ${isOnPc ? 'this one' : 'the one you are linked to'} yours too, a Company ID that of a colleague. The other PC shows both in Settings › Devices.`;

/** This device's own request to join another company: the code, and what becomes of it. */
export function JoinRow({ outgoing }: { outgoing?: OutgoingRequest }) {
  return outgoing ? <OutgoingRow request={outgoing} /> : <CodeRow />;
}

function CodeRow() {
  const [typed, setTyped] = useState('');
  const [failure, setFailure] = useState<unknown>();
  const [busy, run] = useBusyAction();
  const { code, problem } = readTyped(typed);

  function type(text: string): void {
    setFailure(undefined);
    setTyped(
      /^[\d\s-]*$/.test(text) ? groupDigits(text.replace(/\D/g, '').slice(0, pairCodeDigits + placeDigits)) : text,
    );
  }

  async function join(event: Event): Promise<void> {
    event.preventDefault();
    if (!code) return;
    const name = settingsValue.value?.profile.name.trim() || undefined;
    await run(async () => {
      try {
        await rpc.call('remote.connect', { code, name });
        setTyped('');
      } catch (error) {
        setFailure(error);
      }
    });
  }

  const wrong = failure ? errorText(failure) : problem;
  const left = leftCompanyIn(failure);
  return (
    <SettingsRow
      label="Enter a code"
      hint={
        <output class={wrong && 'toned tone-error'} aria-live="polite">
          {wrong ?? defaultHint}
        </output>
      }
    >
      <form class="join-code" onSubmit={join}>
        <input
          class="input"
          aria-label="Company ID or My ID"
          placeholder="482 913 076"
          inputMode="numeric"
          autocomplete="off"
          value={typed}
          onInput={(event) => type(event.currentTarget.value)}
        />
        {left ? (
          <Button large variant="primary" busy={busy} onClick={() => run(() => openLeftCompany(left.id))}>
            Open it
          </Button>
        ) : (
          <Button large variant="primary" type="submit" busy={busy} disabled={!code}>
            Join
          </Button>
        )}
      </form>
    </SettingsRow>
  );
}

function OutgoingRow({ request }: { request: OutgoingRequest }) {
  const { status, kind, code, myName } = request;
  const [busy, run] = useBusyAction();
  const { title, hint, tone } = outgoingTexts(request);
  const waitsForYes = status === 'confirm' || status === 'compare';
  const isOpen = status === 'waiting' || waitsForYes;
  const end = () => run(() => rpc.call('remote.cancel'), isOpen ? 'Could not cancel' : 'Could not close');
  const rename = (name: string) => runOrNotify(() => rpc.call('remote.name', { name }), 'Could not change the name');
  return (
    <>
      <SettingsRow class="joining" label={<span class={tone && `toned tone-${tone}`}>{title}</span>} hint={hint}>
        {isOpen && code && <MatchCode code={code} />}
        <span class="answers">
          {waitsForYes && (
            <Button variant="primary" busy={busy} onClick={() => run(() => rpc.call('remote.confirm'))}>
              Yes
            </Button>
          )}
          {status !== 'joining' && (
            <Button onClick={end}>{status === 'compare' ? 'No' : isOpen ? 'Cancel' : 'Close'}</Button>
          )}
        </span>
      </SettingsRow>
      {status === 'waiting' && kind === 'company' && (
        <SettingsRow label="Your name" hint={joinsAsHint}>
          <ProposedName initial={myName ?? settingsValue.value?.profile.name} send={rename} />
        </SettingsRow>
      )}
    </>
  );
}

/** The company of this PC that the code belongs to, where this PC was removed from it before. */
function leftCompanyIn(failure: unknown): { id: string | null } | undefined {
  const id = errorDetails(failure).leftCompany;
  return id === null || typeof id === 'string' ? { id } : undefined;
}

function readTyped(text: string): { code?: string; problem?: string } {
  const [, linkedPlace = '', linked] = /(?:\?(\d{6}))?\/pair\/?#(\d{9})(?!\d)/.exec(text) ?? [];
  const digits = linked ? linked + linkedPlace : text.replace(/[\s-]/g, '');
  if (/^\d{0,8}$/.test(digits)) return {};
  if (!/^\d{9,15}$/.test(digits)) return { problem: 'A code has 9 digits – or paste the link of its QR' };
  const code = digits.slice(0, pairCodeDigits);
  if (!isNineDigitCode(code)) return { problem: 'A digit is off – check the code' };
  return { code: digits.length === pairCodeDigits + placeDigits ? digits : code };
}
