import { useState } from 'preact/hooks';
import { compareVersions } from '../../../../../common/compare-versions.ts';
import { whatItGets } from '../../../../../common/devices/crossing-texts.ts';
import { plansLabel, type Receiver, tickedSince, toldOf } from '../../../../../common/devices/crossings.ts';
import { humanId } from '../../../../../common/ids.ts';
import type { DeviceKind, PcView } from '../../../../../common/records/device.ts';
import type { IncomingRequest, OlderPhone } from '../../../../../common/records/pairing.ts';
import type { Person } from '../../../../../common/records/person.ts';
import { nameKey } from '../../../../../common/text/name-text.ts';
import { presentTexts } from '../../../../../common/text/present-texts.ts';
import { maxDeviceName } from '../../../../../common/written-limits.ts';
import { Button } from '../../../controls/button.tsx';
import { Checkbox } from '../../../controls/choices/checkbox.tsx';
import { Segmented } from '../../../controls/choices/segmented.tsx';
import { Field } from '../../../controls/fields/field.tsx';
import { TextField } from '../../../controls/fields/text-field.tsx';
import { useBusyAction } from '../../../controls/hooks/use-busy-action.ts';
import { showToast } from '../../../controls/notices/toasts.ts';
import { Select } from '../../../controls/select/select.tsx';
import { relativeTime } from '../../../controls/time-texts.ts';
import { companyPcs } from '../../../data/company-pcs.ts';
import { deviceList, pairingState } from '../../../data/devices.ts';
import { peopleList, withProfile } from '../../../data/organisation.ts';
import { pcsOfColleague } from '../../../data/whose-pcs.ts';
import { rpc } from '../../../foundation/link/rpc.ts';
import { newPersonOf, nobodyYet, PersonForm, type PersonFormValue } from '../../../team/people/person-form.tsx';
import { type ShownRequest, viaOf } from './shown-request.ts';

const phoneOpens = `It opens everything of yours, ${toldOf('ownPc')[0]} too`;

/** Says what the device is called, and whose it becomes. */
export function AcceptForm({ request, onClose }: { request: ShownRequest; onClose(): void }) {
  const { id, kind, deviceKind, proposedName = '' } = request;
  const known = withProfile(peopleList.value).filter(({ fromEmployer }) => !fromEmployer);
  // Whoever has left may come back as who they were.
  const people = [...known.filter((one) => !hasLeft(one)), ...known.filter(hasLeft)];
  // A browser knows only its own name, which all others of its kind have too.
  const isUnnamed = deviceKind === 'browser';
  const [typedDeviceName, setDeviceName] = useState<string>();
  const [isKnown, setKnown] = useState(false);
  const [personId, setPersonId] = useState<string>();
  /** The person of the same name who it is not. */
  const [otherId, setOtherId] = useState<string>();
  /** The ids of the older ones that it is said to be: of what it calls itself alone nobody knows. */
  const [again, setAgain] = useState<readonly string[]>([]);
  const [edited, setEdited] = useState<PersonFormValue>();
  /** Until it is changed here, the name follows what the person there types. */
  const [typedName, setTypedName] = useState<string>();
  /** Until it is ticked here, it stays as that person has it on their other PCs. */
  const [plans, setPlans] = useState<boolean>();
  const devices = deviceList.use();
  const [busy, run] = useBusyAction();
  const person = { ...(edited ?? nobodyYet), name: typedName ?? proposedName };
  const isCompany = kind === 'company';
  const asked = nameKey(person.name) || undefined;
  // A device becomes somebody's only when the person here says so, whatever name it asks by.
  const [namesake, ...otherNamesakes] = people.filter(({ name }) => nameKey(name) === asked);
  const isAsked = !isKnown && namesake !== undefined && namesake.id !== otherId;
  const whose = isKnown ? 'existing' : isAsked ? undefined : 'new';
  const picked = people.find((one) => one.id === personId);
  const older = olderPhones(request, whose === 'existing' ? personId : undefined);
  const olderByName = [...new Set(older.map(({ name }) => name))].map((name) =>
    older.filter((one) => one.name === name),
  );
  // One that joins these while the form is open was not meant by their tick.
  const isTicked = (phones: OlderPhone[]) => phones.every((phone) => again.includes(phone.id));
  const replaced = olderByName.filter(isTicked).flat();
  const deviceName = typedDeviceName ?? replaced[0]?.name ?? (isUnnamed ? '' : request.name);
  /** Whose device it becomes, where that is known. */
  const joins = isCompany ? (isKnown ? picked : undefined) : people.find((one) => one.id === request.user?.id);
  const isColleagues = joins ? receiverOf(joins) === 'colleaguesPc' : whose === 'new' && person.role === 'member';
  const asksForPlans = deviceKind === 'pc' && isColleagues;
  const hasPlans = plans ?? (joins?.scopes.plans && pcsOfColleague(joins.id, devices).length > 0) ?? false;
  const givesAnyway = companyPcs(devices).find(givesPlansAnyway);
  const owner = whose === 'new' ? person.name.trim() : whose && personId;
  const isReady = deviceName.trim() && (!isCompany || owner);

  function choose(chosen: 'new' | 'existing'): void {
    setKnown(chosen === 'existing');
    if (chosen === 'new') setOtherId(namesake?.id);
    // It gets that person's own chats, so nobody else is ever chosen here but by hand.
    else setPersonId(otherNamesakes.length === 0 ? namesake?.id : undefined);
  }

  function edit(value: PersonFormValue): void {
    setEdited(value);
    if (value.name !== person.name) setTypedName(value.name);
  }

  async function accept(event: Event): Promise<void> {
    event.preventDefault();
    if (!isReady) return;
    const whoseIs = !isCompany ? {} : whose === 'new' ? { newPerson: newPersonOf(person) } : { personId };
    const decision = {
      id,
      accept: true,
      name: deviceName.trim(),
      ...whoseIs,
      replaces: replaced.map((phone) => phone.id),
      plans: asksForPlans ? hasPlans : undefined,
      via: viaOf(request),
    };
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
      <TextField
        label="Device name"
        hint={isUnnamed && 'By this you find it among the others, should it be lost'}
        placeholder={isUnnamed ? 'Such as “My phone”' : undefined}
        autofocus
        required
        maxChars={maxDeviceName}
        value={deviceName}
        onChange={setDeviceName}
      />
      {isCompany && people.length > 0 && (
        <Field label="Whose device" hint={isAsked && askWhose(namesake)}>
          {() => (
            <Segmented<'new' | 'existing'>
              label="Whose device"
              value={whose}
              options={[
                { value: 'new', label: 'A new person' },
                { value: 'existing', label: 'An existing person' },
              ]}
              onChange={choose}
            />
          )}
        </Field>
      )}
      {isCompany && !isKnown && <PersonForm value={person} deviceKind={deviceKind} onChange={edit} />}
      {isCompany && isKnown && (
        <Field label="Person" hint={picked && aboutPerson(picked, deviceKind)}>
          {(field) => (
            <Select
              id={field.id}
              label="Person"
              value={personId}
              options={people.map((one) => ({
                value: one.id,
                label: [one.name, one.title, hasLeft(one) && 'has left'].filter(Boolean).join(' · '),
              }))}
              onChange={setPersonId}
            />
          )}
        </Field>
      )}
      {joins && !isCompany && <small class="whole">{aboutPerson(joins, deviceKind)}</small>}
      {asksForPlans && (
        <div class="whole" title="Otherwise they use plans of their own. You can change it later, under Edit in Team">
          <Checkbox label={plansLabel} checked={hasPlans} onChange={setPlans} />
          {!hasPlans && givesAnyway && (
            <small>Update Tamsel on {givesAnyway.name} first: until then that PC gives them the sign-ins anyway</small>
          )}
        </div>
      )}
      {olderByName.map((phones) => (
        <div
          key={phones[0]?.name}
          class="whole"
          title="Removes the older rows from the company; such a phone joins again with a code"
        >
          <Checkbox
            label={replaceLabel(phones)}
            checked={isTicked(phones)}
            onChange={(on) => {
              const others = again.filter((id) => phones.every((phone) => phone.id !== id));
              setAgain(on ? [...others, ...phones.map(({ id }) => id)] : others);
            }}
          />
        </div>
      ))}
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

function hasLeft({ status }: Person): boolean {
  return status === 'revoked';
}

function aboutPerson(person: Person, deviceKind: DeviceKind): string {
  const back = `${person.name} is in the company again, and in the chats of before`;
  const gets = deviceKind === 'pc' ? whatItGets(receiverOf(person), 'It') : person.id === humanId && phoneOpens;
  return presentTexts([
    hasLeft(person) && (person.role === 'ceo' ? `${back}, and leads it as before` : back),
    gets,
  ]).join('. ');
}

/** One of the company's own PCs, with a version that knows nothing of the tick. */
function givesPlansAnyway({ self, personId, caps }: PcView): boolean {
  const isCompanys = !personId || peopleList.value.find(({ id }) => id === personId)?.role === 'ceo';
  return !self && isCompanys && caps.version !== undefined && compareVersions(caps.version, tickedSince) < 0;
}

/** As whose PC it joins. */
function receiverOf({ id, role }: Pick<Person, 'id' | 'role'>): Receiver {
  if (id === humanId) return pairingState.items.value[0]?.self.ceo ? 'ownPc' : 'furtherPc';
  return role === 'ceo' ? 'partnersPc' : 'colleaguesPc';
}

function askWhose(person: Person): string {
  const { id, name } = person;
  if (id === humanId) return `You are called ${name} too. Is it your own device, or that of another ${name}?`;
  return hasLeft(person)
    ? `${name} has left the company. Do they come back, or is it another ${name}?`
    : `There is a ${name} already. Is it their device, or that of another ${name}?`;
}

/** The older rows of the phone that asks, as far as they are the person's whose device it becomes. */
function olderPhones(request: IncomingRequest, personId: string | undefined): OlderPhone[] {
  const { kind, replaces = [] } = request;
  return kind === 'personal' ? replaces : replaces.filter((row) => personId !== undefined && row.personId === personId);
}

/** "Replace the old Pixel (last used yesterday)" */
function replaceLabel(rows: readonly OlderPhone[]): string {
  const lastUsed = Math.max(...rows.map(({ lastSeenAt = 0 }) => lastSeenAt));
  const old = rows.length === 1 ? 'old' : `${rows.length} old`;
  return `Replace the ${old} ${rows[0]?.name}${lastUsed > 0 ? ` (last used ${relativeTime(lastUsed)})` : ''}`;
}
