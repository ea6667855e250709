import { useState } from 'preact/hooks';
import { humanId } from '../../../../../common/ids.ts';
import { Button } from '../../../controls/button.tsx';
import { Checkbox } from '../../../controls/choices/checkbox.tsx';
import { Segmented } from '../../../controls/choices/segmented.tsx';
import { Field } from '../../../controls/fields/field.tsx';
import { TextField } from '../../../controls/fields/text-field.tsx';
import { useBusyAction } from '../../../controls/hooks/use-busy-action.ts';
import { showToast } from '../../../controls/notices/toasts.ts';
import { Select } from '../../../controls/select/select.tsx';
import { peopleList, withProfile } from '../../../data/organisation.ts';
import { rpc } from '../../../foundation/link/rpc.ts';
import { PersonForm, type PersonFormValue } from '../../../team/people/person-form.tsx';
import { olderPhones, replaceLabel } from './older-phones.ts';
import { type ShownRequest, viaOf } from './shown-request.ts';

/** Says what the device is called, and whose it becomes. */
export function AcceptForm({ request, onClose }: { request: ShownRequest; onClose(): void }) {
  const { id, kind, deviceKind, proposedName = '' } = request;
  const people = withProfile(peopleList.value).filter(
    ({ status, fromEmployer }) => status !== 'revoked' && !fromEmployer,
  );
  // A device becomes the owner's only when somebody picks the owner, whatever name it asks by.
  const others = people.filter(({ owner }) => !owner);
  const known = others.find(({ name }) => sameName(name, proposedName));
  const [deviceName, setDeviceName] = useState(request.name);
  const [whose, setWhose] = useState<'new' | 'existing'>(known ? 'existing' : 'new');
  const [personId, setPersonId] = useState((known ?? others[0])?.id);
  const [replaces, setReplaces] = useState(true);
  const [edited, setEdited] = useState<PersonFormValue>();
  const [busy, run] = useBusyAction();
  const person = edited ?? { name: proposedName, title: '', managerId: humanId, role: 'member' as const };
  const isCompany = kind === 'company';
  const older = olderPhones(request, whose === 'existing' ? personId : undefined);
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
    const replace = (replaces && older.length > 0) || undefined;
    const decision = { id, accept: true, name: deviceName.trim(), ...owner, replace, via: viaOf(request) };
    if (!(await run(() => rpc.call('remote.decide', decision), 'Could not accept'))) return;
    onClose();
    if (deviceKind === 'pc') showToast({ title: 'Accepted', body: `Now say yes on ${deviceName.trim()} too` });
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
      {older.length > 0 && (
        <div class="whole" title="Removes the older rows from the company; such a phone joins again with a code">
          <Checkbox label={replaceLabel(older)} checked={replaces} onChange={setReplaces} />
        </div>
      )}
      <div class="actions">
        <Button large onClick={onClose}>
          Back
        </Button>
        <Button large variant="primary" type="submit" busy={busy} disabled={!isReady}>
          Accept
        </Button>
      </div>
    </form>
  );
}

function sameName(name: string, proposed: string): boolean {
  const plain = (text: string) => text.trim().toLowerCase();
  return plain(proposed) !== '' && plain(name) === plain(proposed);
}
