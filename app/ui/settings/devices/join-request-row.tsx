import './devices.css';
import { useState } from 'preact/hooks';
import { humanId } from '../../../../common/ids.ts';
import type { PairingState } from '../../../../common/records/pairing.ts';
import { Button } from '../../controls/button.tsx';
import { Segmented } from '../../controls/choices/segmented.tsx';
import { Field } from '../../controls/fields/field.tsx';
import { TextField } from '../../controls/fields/text-field.tsx';
import { useBusyAction } from '../../controls/hooks/use-busy-action.ts';
import { SettingsRow } from '../../controls/layout/settings-row.tsx';
import { Select } from '../../controls/select/select.tsx';
import { peopleList, withProfile } from '../../data/organisation.ts';
import { rpc } from '../../foundation/link/rpc.ts';
import { canCall } from '../../foundation/link/session.ts';
import { PersonForm, type PersonFormValue } from '../../team/people/person-form.tsx';
import { MatchCode } from './join-row.tsx';

type Request = PairingState['incoming'][number];

const kindWords = { pc: 'PC', phone: 'Phone', browser: 'Browser' };

export function JoinRequestRow({ request }: { request: Request }) {
  const { id, name, deviceKind, kind, user, code } = request;
  const [isOpen, setOpen] = useState(false);
  const [busy, run] = useBusyAction();
  const mayDecide = canCall('remote.decide');
  const hint = [
    kindWords[deviceKind],
    kind === 'personal' ? `as ${user?.name.trim() || 'a person'}’s device` : 'as a device of the company',
    'via' in request && `waits on ${request.via.name}`,
    'accept only if it shows this code',
  ];
  return (
    <SettingsRow
      label={`${name} asks to join`}
      hint={hint.filter(Boolean).join(' · ')}
      below={isOpen && <AcceptForm request={request} onClose={() => setOpen(false)} />}
    >
      {code && <MatchCode code={code} />}
      {mayDecide && !isOpen && (
        <Button variant="primary" disabled={busy} onClick={() => setOpen(true)}>
          Accept…
        </Button>
      )}
      {mayDecide && (
        <Button
          variant="ghost"
          disabled={busy}
          onClick={() => run(() => rpc.call('remote.decide', { id, accept: false }), 'Could not decline')}
        >
          Decline
        </Button>
      )}
    </SettingsRow>
  );
}

function AcceptForm({ request, onClose }: { request: Request; onClose(): void }) {
  const { id, kind, proposedName = '' } = request;
  const people = withProfile(peopleList.value).filter(({ status }) => status !== 'revoked');
  const known = people.find(({ name }) => name.trim().toLowerCase() === proposedName.trim().toLowerCase());
  const [deviceName, setDeviceName] = useState(request.name);
  const [whose, setWhose] = useState<'new' | 'existing'>(known && proposedName.trim() ? 'existing' : 'new');
  const [personId, setPersonId] = useState(known?.id ?? people[0]?.id);
  const [edited, setEdited] = useState<PersonFormValue>();
  const [busy, run] = useBusyAction();
  const person = edited ?? { name: proposedName, title: '', managerId: humanId, role: 'member' as const };
  const isCompany = kind === 'company';
  const isReady = deviceName.trim() && (!isCompany || (whose === 'new' ? person.name.trim() : personId));

  async function accept(event: Event): Promise<void> {
    event.preventDefault();
    if (!isReady) return;
    const newPerson = {
      name: person.name.trim(),
      title: person.title.trim() || undefined,
      managerId: person.managerId || undefined,
      role: person.role === 'ceo' ? ('ceo' as const) : undefined,
    };
    const owner = !isCompany ? {} : whose === 'new' ? { newPerson } : { personId };
    const decision = { id, accept: true, name: deviceName.trim(), ...owner };
    if (await run(() => rpc.call('remote.decide', decision), 'Could not accept')) onClose();
  }

  return (
    <form
      class="accept-device"
      aria-label={`Accept ${request.name}`}
      onSubmit={accept}
      onKeyDown={(event) => event.key === 'Escape' && onClose()}
    >
      <TextField label="Device name" autofocus required maxLength={60} value={deviceName} onChange={setDeviceName} />
      {isCompany && people.length > 0 && (
        <Field label="Whose device">
          {() => (
            <Segmented<'new' | 'existing'>
              label="Whose device"
              value={whose}
              options={[
                { value: 'new', label: 'A new person' },
                { value: 'existing', label: 'An existing person' },
              ]}
              onChange={setWhose}
            />
          )}
        </Field>
      )}
      {isCompany && whose === 'new' && <PersonForm value={person} onChange={setEdited} />}
      {isCompany && whose === 'existing' && (
        <Field label="Person">
          {(field) => (
            <Select
              id={field.id}
              label="Person"
              value={personId}
              options={people.map(({ id: value, name, title }) => ({
                value,
                label: title ? `${name} · ${title}` : name,
              }))}
              onChange={setPersonId}
            />
          )}
        </Field>
      )}
      <div class="actions">
        <Button onClick={onClose}>Back</Button>
        <Button variant="primary" type="submit" busy={busy} disabled={!isReady}>
          Accept
        </Button>
      </div>
    </form>
  );
}
