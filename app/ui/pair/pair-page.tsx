import type { ComponentChildren } from 'preact';
import { useEffect, useMemo, useState } from 'preact/hooks';
import { attempt } from '../../../common/attempt.ts';
import { readPairCode, type TypedCode } from '../../../common/devices/pair-code.ts';
import { phoneOverHttp } from '../../../common/devices/phone-over-http.ts';
import { browserName } from '../foundation/browser-name.ts';
import { writeLocal } from '../foundation/storage/local-store.ts';
import { MatchCode } from '../settings/devices/pairing/match-code.tsx';
import { joinsAsHint, outgoingTexts } from '../settings/devices/pairing/outgoing-texts.ts';
import { ProposedName } from '../settings/devices/pairing/proposed-name.tsx';
import { Joining, type JoinView } from './joining.ts';

const wayToHttps = ' On the PC, Settings › Devices says how to get one; you can also do that later.';

/** In place of words for whoever has typed a code. */
const overHints: Partial<Record<JoinView['status'], string>> = {
  expired: 'Ask again, and accept on a device of the company within a few minutes',
  cancelled: 'This browser has not joined',
  failed: 'Ask again while a device of the company is on, or scan its QR code anew',
};

/** The four digits, and what becomes of this browser's request. */
export function PairPage() {
  const typed = useMemo(() => attempt(() => readPairCode(location.href)), []);
  return (
    <main class="pair">
      <h1>Connect to an existing company</h1>
      <section>
        {typed ? (
          <Request typed={typed} />
        ) : (
          <Row label="This link names no company" hint="Scan the QR code again, in Settings › Devices of the company" />
        )}
      </section>
    </main>
  );
}

function Request({ typed }: { typed: TypedCode }) {
  const [view, setView] = useState<JoinView>({ typed: typed.code, kind: 'company', code: '', status: 'waiting' });
  const joining = useMemo(
    () => new Joining(typed, browserName(), (news) => setView((now) => ({ ...now, ...news }))),
    [typed],
  );
  useEffect(() => {
    const leave = () => joining.cancel();
    addEventListener('pagehide', leave);
    void joining.run().then((token) => {
      if (!token) return;
      // The app's page changes it for a key, without telling it to anybody.
      writeLocal('ot.key', undefined);
      writeLocal('ot.token', token);
      location.replace('/');
    });
    return () => removeEventListener('pagehide', leave);
  }, [joining]);

  const { title, hint, tone } = outgoingTexts({
    ...view,
    id: '',
    deviceId: '',
    name: '',
    fingerprint: '',
    expiresAt: 0,
  });
  const isShown = view.status === 'waiting' && view.code !== '';
  const isOver = view.status !== 'waiting' && view.status !== 'accepted';
  return (
    <>
      <Row label={title} hint={overHints[view.status] ?? hint} isFailure={tone === 'error'}>
        {isShown && <MatchCode code={view.code} />}
        {isShown && (
          <button type="button" class="button touch-target secondary" onClick={() => joining.cancel()}>
            Cancel
          </button>
        )}
        {isOver && (
          <button type="button" class="button touch-target primary" onClick={() => location.reload()}>
            Ask again
          </button>
        )}
      </Row>
      {!isSecureContext && !isOver && <Row label="At this address" hint={phoneOverHttp + wayToHttps} />}
      {isShown && view.kind === 'company' && (
        <Row label="Your name" hint={joinsAsHint}>
          <ProposedName send={(name) => joining.rename(name).catch(() => {})} />
        </Row>
      )}
    </>
  );
}

interface RowProps {
  label: string;
  hint: string;
  isFailure?: boolean;
  children?: ComponentChildren;
}

function Row({ label, hint, isFailure, children }: RowProps) {
  return (
    <div class="setting">
      <div class="text" aria-live="polite">
        <b class={isFailure ? 'failed' : undefined}>{label}</b>
        <small>{hint}</small>
      </div>
      {children && <div class="control">{children}</div>}
    </div>
  );
}
