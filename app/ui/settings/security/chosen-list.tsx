import { useId, useState } from 'preact/hooks';
import { type ChosenCategory, placeLists, stillOpen } from '../../../../common/security/open-places.ts';
import { Button } from '../../controls/button.tsx';
import { RemovableChip } from '../../controls/chip.tsx';
import { classes } from '../../controls/classes.ts';
import { TextInput } from '../../controls/fields/text-field.tsx';
import { useBusyAction } from '../../controls/hooks/use-busy-action.ts';
import { useLoad } from '../../controls/hooks/use-load.ts';
import { showToast } from '../../controls/notices/toasts.ts';
import { Tag } from '../../controls/tag.tsx';
import { desktopApi } from '../../foundation/hosts.ts';
import { rpc } from '../../foundation/link/rpc.ts';
import { canCall } from '../../foundation/link/session.ts';
import { canEditSettings } from '../settings-lock.ts';
import { changeSecurity, currentSecurity } from './change-security.ts';
import type { ChosenListRule } from './rules/chosen-lists.ts';
import { addToList, chosenLists } from './rules/chosen-lists.ts';

/** Gives the reason when the entry is refused. */
type AddEntry = (typed: string) => string | undefined;

export function ChosenList({ capability }: { capability: ChosenCategory }) {
  const rule = chosenLists[capability];
  const { field } = placeLists[capability];
  const { kind, empty, normalize } = rule;
  const listed = () => currentSecurity()[field] ?? [];
  const editable = canEditSettings();
  const pickFolder = kind === 'folder' ? desktopApi?.files?.pickFolder : undefined;

  const add: AddEntry = (typed) => {
    const entry = normalize(typed);
    if (!entry) return `This is not the name of ${kind === 'app' ? 'an app' : `a ${kind}`}.`;
    const list = addToList(listed(), entry);
    if (typeof list === 'string') return list;
    void changeSecurity({ [field]: list });
    return undefined;
  };
  const remove = async (entry: string) => {
    const left = { [field]: listed().filter((other) => other !== entry) };
    const stays = stillOpen({ [field]: [entry] }, { ...currentSecurity(), ...left });
    await changeSecurity(left);
    if (stays.length > 0 && !listed().includes(entry))
      showToast({ title: `Removed: ${entry}`, body: `${stays.join('. ')}.` });
  };

  return (
    <>
      <div class={classes('chosen-list line wrap', currentSecurity()[capability] !== 'chosen' && 'inactive')}>
        {listed().length === 0 && <small>{empty}</small>}
        {listed().map((entry) =>
          editable ? (
            <RemovableChip key={entry} removeLabel={`Remove ${entry}`} onRemove={() => remove(entry)}>
              <span title={entry}>{entry}</span>
            </RemovableChip>
          ) : (
            <Tag key={entry}>{entry}</Tag>
          ),
        )}
        {editable && pickFolder && <AddFolderButton pick={() => pickFolder('security')} add={add} />}
      </div>
      {editable && !pickFolder && <ListAddRow rule={rule} add={add} />}
    </>
  );
}

function AddFolderButton({ pick, add }: { pick(): Promise<string | null | undefined>; add: AddEntry }) {
  const [busy, run] = useBusyAction();
  async function choose(): Promise<void> {
    const path = await run(pick, 'Could not choose a folder');
    const refusal = path && add(path);
    if (refusal) showToast({ title: 'The folder was not added', body: refusal, tone: 'error' });
  }
  return (
    <Button variant="ghost" icon="plus" busy={busy} onClick={choose}>
      Add folder…
    </Button>
  );
}

function ListAddRow({ rule: { kind, label, placeholder }, add }: { rule: ChosenListRule; add: AddEntry }) {
  const [typed, setTyped] = useState<{ text: string; refusal?: string }>({ text: '' });
  const suggestionsId = useId();
  const apps = useLoad(async () => (kind === 'app' && canCall('security.apps') ? rpc.call('security.apps') : []), []);
  const blank = !typed.text.trim();

  function submit(event: Event): void {
    event.preventDefault();
    if (blank) return;
    const refusal = add(typed.text);
    setTyped({ text: refusal ? typed.text : '', refusal });
  }

  return (
    <form class="line wrap" onSubmit={submit}>
      <TextInput
        aria-label={label}
        placeholder={placeholder}
        spellcheck={false}
        autocapitalize="off"
        list={apps.data?.length ? suggestionsId : undefined}
        aria-invalid={typed.refusal ? true : undefined}
        value={typed.text}
        onChange={(text) => setTyped({ text })}
      />
      <datalist id={suggestionsId}>
        {apps.data?.map((name) => (
          <option key={name} value={name} />
        ))}
      </datalist>
      <Button type="submit" large disabled={blank}>
        Add
      </Button>
      {typed.refusal && (
        <small class="toned tone-error" role="alert">
          {typed.refusal}
        </small>
      )}
    </form>
  );
}
