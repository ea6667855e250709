import '../devices.css';
import { useState } from 'preact/hooks';
import { presentTexts } from '../../../../../common/text/present-texts.ts';
import { Button } from '../../../controls/button.tsx';
import { useBusyAction } from '../../../controls/hooks/use-busy-action.ts';
import { SettingsRow } from '../../../controls/layout/settings-row.tsx';
import { rpc } from '../../../foundation/link/rpc.ts';
import { canCall } from '../../../foundation/link/session.ts';
import { AcceptForm } from './accept-form.tsx';
import { MatchCode } from './match-code.tsx';
import { type ShownRequest, viaOf } from './shown-request.ts';

const kindWords = { pc: 'PC', phone: 'Phone', browser: 'Browser' };

export function JoinRequestRow({ request }: { request: ShownRequest }) {
  const { id, name, deviceKind, kind, user, code } = request;
  const [isOpen, setOpen] = useState(false);
  const [busy, run] = useBusyAction();
  const hint = [
    kindWords[deviceKind] ?? 'Device',
    kind === 'personal' ? `as ${user?.name.trim() || 'a person'}’s device` : 'as a device of the company',
    request.hasPlace && 'came with the longer code',
    'via' in request && `waits on ${request.via.name}`,
    'accept only if it shows this code',
  ];
  return (
    <SettingsRow
      class="join-request"
      label={
        <span class="device-name">
          <span class="device-dot asking" />
          {name} asks to join
        </span>
      }
      hint={presentTexts(hint).join(' · ')}
      below={isOpen && <AcceptForm request={request} onClose={() => setOpen(false)} />}
    >
      {code && <MatchCode code={code} />}
      {canCall('remote.decide') && (
        <span class="answers">
          {!isOpen && (
            <Button variant="primary" disabled={busy} onClick={() => setOpen(true)}>
              Accept…
            </Button>
          )}
          <Button
            variant={isOpen ? 'ghost' : 'secondary'}
            disabled={busy}
            onClick={() =>
              run(() => rpc.call('remote.decide', { id, accept: false, via: viaOf(request) }), 'Could not decline')
            }
          >
            Decline
          </Button>
        </span>
      )}
    </SettingsRow>
  );
}
