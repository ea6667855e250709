import { useState } from 'preact/hooks';
import { errorText } from '../../../../common/errors.ts';
import { skillSlug } from '../../../../common/records/skill.ts';
import { oneLine } from '../../../../common/text/cut-text.ts';
import { maxSkillPurpose } from '../../../../common/written-limits.ts';
import { Button } from '../../controls/button.tsx';
import { TextArea, TextField } from '../../controls/fields/text-field.tsx';
import { useBusyAction } from '../../controls/hooks/use-busy-action.ts';
import { useDraftText } from '../../controls/hooks/use-draft.ts';
import { Dialog } from '../../controls/layers/dialog.tsx';
import { DialogActions } from '../../controls/layers/dialog-actions.tsx';
import { joinPcPath } from '../../data/files/join-pc-path.ts';
import { rpc } from '../../foundation/link/rpc.ts';
import { canCall } from '../../foundation/link/session.ts';
import { openFileTab } from '../../pane/contents/open-tabs.ts';

export function NewSkillButton({ onCreated }: { onCreated(): void }) {
  const [open, setOpen] = useState(false);
  const close = () => setOpen(false);
  return (
    <>
      <Button variant="ghost" icon="plus" aria-haspopup="dialog" onClick={() => setOpen(true)}>
        New skill
      </Button>
      <Dialog open={open} width={520} title="New skill" onClose={close}>
        <NewSkillForm onClose={close} onCreated={onCreated} />
      </Dialog>
    </>
  );
}

function NewSkillForm({ onClose, onCreated }: { onClose(): void; onCreated(): void }) {
  const name = useDraftText('skill.name');
  const description = useDraftText('skill.description');
  const [error, setError] = useState('');
  const [busy, run] = useBusyAction();
  const slug = skillSlug(name.text);
  const lacking = !slug ? 'Enter a name' : description.text.trim() ? '' : 'Say what it is for and when to read it';

  function end(): void {
    name.end();
    description.end();
    onClose();
  }

  async function create(): Promise<void> {
    setError('');
    try {
      if ((await rpc.call('skills.list', { every: true })).some((skill) => skill.name === slug))
        return setError(`A skill named ${slug} exists already. Another name keeps it as it is.`);
      const { path } = await rpc.call('skills.save', {
        name: slug,
        description: oneLine(description.text),
        body: `# ${name.text.trim()}\n`,
      });
      if (canCall('files.readPath')) openFileTab({ path: joinPcPath(path, 'SKILL.md') });
      onCreated();
      end();
    } catch (failure) {
      setError(errorText(failure));
    }
  }

  return (
    <div class="stack">
      <TextField label="Name" autofocus {...name.field} />
      <TextArea label="What it is for and when to read it" maxChars={maxSkillPurpose} {...description.field} />
      <DialogActions message={lacking || error} tone={lacking ? 'default' : 'error'}>
        <Button large onClick={end}>
          Cancel
        </Button>
        <Button
          large
          variant="primary"
          busy={busy}
          disabled={lacking !== '' || description.text.length > maxSkillPurpose}
          onClick={() => run(create)}
        >
          Create
        </Button>
      </DialogActions>
    </div>
  );
}
