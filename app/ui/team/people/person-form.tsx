import { whatItGets } from '../../../../common/devices/crossing-texts.ts';
import { humanId } from '../../../../common/ids.ts';
import type { ParamsOf } from '../../../../common/methods/methods.ts';
import type { NothingElse } from '../../../../common/nothing-else.ts';
import type { DeviceKind } from '../../../../common/records/device.ts';
import type { Person, PersonRole } from '../../../../common/records/person.ts';
import { type PersonText, personTexts } from '../../../../common/records/person-columns.ts';
import { maxPersonName } from '../../../../common/written-limits.ts';
import { Field } from '../../controls/fields/field.tsx';
import { TextField } from '../../controls/fields/text-field.tsx';
import { Select } from '../../controls/select/select.tsx';
import { ownAgentList } from '../../data/company-pcs.ts';
import { peopleList, withProfile } from '../../data/organisation.ts';
import { session } from '../../foundation/link/session.ts';
import { managerOptions } from '../people-tree.ts';
import { ownerAsSeen } from '../team-lists.ts';
import { personTextLabels } from './person-texts.ts';

/** Pictures and rights have places of their own. */
type FieldOfForm = Exclude<keyof ParamsOf<'people.save'>, 'id' | 'avatar' | 'scopes'>;

export interface PersonFormValue extends Record<PersonText, string>, Record<Exclude<FieldOfForm, PersonText>, unknown> {
  name: string;
  /** Empty for nobody. */
  managerId: string;
  role: PersonRole;
}

/** What the form of somebody new begins with. */
export const nobodyYet: PersonFormValue = { ...eachText(() => ''), name: '', managerId: humanId, role: 'member' };

export function formOf(person: Person): PersonFormValue {
  const { name, managerId = ownerAsSeen.value, role } = person;
  return { ...eachText((text) => person[text] ?? ''), name, managerId, role };
}

/** As `people.save` and `remote.decide` take somebody new. */
export function newPersonOf(form: PersonFormValue): NewPerson {
  const { name, managerId, role, ...others }: Omit<PersonFormValue, PersonText> = form;
  others satisfies NothingElse;
  return {
    ...eachText((text) => form[text].trim() || undefined),
    name: name.trim(),
    managerId: managerId || undefined,
    role: role === 'ceo' ? role : undefined,
  };
}

type NewPerson = NonNullable<ParamsOf<'remote.decide'>['newPerson']>;

/** What people write of somebody, field by field. */
export function eachText<Value>(valueFor: (text: PersonText) => Value): Record<PersonText, Value> {
  return Object.fromEntries(personTexts.map(({ name }) => [name, valueFor(name)])) as Record<PersonText, Value>;
}

const roleOptions = [
  { value: 'member', label: 'Member' },
  { value: 'ceo', label: 'CEO' },
] as const;

/** What another CEO opens on a phone, where they are a colleague. */
const onPhone = 'every agent, person, task and company chat';

interface PersonFormProps {
  /** Absent for a new one. */
  person?: Person;
  value: PersonFormValue;
  /** The one that joins with them now. */
  deviceKind?: DeviceKind;
  onChange(value: PersonFormValue): void;
}

/** Of the owner, only the texts can be changed here. */
export function PersonForm({ person, value, deviceKind, onChange }: PersonFormProps) {
  const change = (part: Partial<PersonFormValue>) => onChange({ ...value, ...part });
  const texts = personTexts.map(({ name, upTo }, index) => (
    <TextField
      key={name}
      label={personTextLabels[name]}
      placeholder="Optional"
      autofocus={person?.owner && index === 0}
      maxChars={upTo}
      value={value[name]}
      onChange={(text) => change({ [name]: text })}
    />
  ));
  if (person?.owner) return <>{texts}</>;
  const managers = managerOptions(person?.id, withProfile(peopleList.value), ownAgentList.value);
  return (
    <>
      <TextField
        label="Name"
        autofocus
        required
        maxChars={maxPersonName}
        value={value.name}
        onChange={(name) => change({ name })}
      />
      {texts}
      {session.value?.kind === 'owner' && (
        <Field label="Role" hint={roleHint(value.role, deviceKind)}>
          {({ id }) => (
            <Select
              id={id}
              label="Role"
              value={value.role}
              options={roleOptions}
              onChange={(role) => change(role === 'ceo' && value.role !== 'ceo' ? { role, managerId: '' } : { role })}
            />
          )}
        </Field>
      )}
      <Field label="Reports to">
        {({ id }) => (
          <Select
            id={id}
            label="Reports to"
            value={value.managerId}
            options={managers}
            onChange={(managerId) => change({ managerId })}
          />
        )}
      </Field>
    </>
  );
}

function roleHint(role: PersonRole, deviceKind?: DeviceKind): string {
  if (role === 'member') return whatItGets(deviceKind === 'pc' ? 'colleaguesPc' : 'colleaguesPhone', 'A member');
  const onTheirPc = `${whatItGets('partnersPc', 'Their PC')}. Make them a member if you don’t want that.`;
  return deviceKind === 'pc' ? onTheirPc : `On a phone they open ${onPhone}. ${onTheirPc}`;
}
