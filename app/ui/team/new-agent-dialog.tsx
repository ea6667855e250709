import { useId, useState } from 'preact/hooks';
import { Button } from '../controls/button.tsx';
import { TextField } from '../controls/fields/text-field.tsx';
import { useBusyAction } from '../controls/hooks/use-busy-action.ts';
import { Dialog } from '../controls/layers/dialog.tsx';
import { DialogActions } from '../controls/layers/dialog-actions.tsx';
import { rpc } from '../foundation/link/rpc.ts';
import { newAgentOpen } from '../foundation/page-signals.ts';
import { goTo } from '../foundation/routes/router.ts';
import { putAgent } from './menus/change-agent.ts';

export function NewAgentDialog() {
  const formId = useId();
  const [role, setRole] = useState('');
  const [name, setName] = useState('');
  const [creating, run] = useBusyAction();
  const [refusals, setRefusals] = useState(0);

  /** Escape has closed the dialog before it asks: one that must stay is opened anew. */
  function close(): void {
    if (creating) setRefusals(refusals + 1);
    else newAgentOpen.value = false;
  }

  async function create(event: Event): Promise<void> {
    event.preventDefault();
    if (!role.trim()) return;
    const params = { role: role.trim(), name: name.trim() || undefined };
    const agent = await run(() => rpc.call('agents.create', params).then(putAgent), 'Agent could not be created');
    if (!agent) return;
    newAgentOpen.value = false;
    goTo.agent(agent.id);
  }

  return (
    <Dialog key={refusals} open title="New agent" width={440} onClose={close}>
      <form id={formId} class="stack" onSubmit={create}>
        <TextField label="Role" autofocus required maxLength={80} value={role} onChange={setRole} />
        <TextField label="Name" placeholder="Optional" maxLength={80} value={name} onChange={setName} />
      </form>
      <DialogActions>
        <Button large disabled={creating} onClick={close}>
          Cancel
        </Button>
        <Button large type="submit" form={formId} variant="primary" busy={creating} disabled={!role.trim()}>
          Create
        </Button>
      </DialogActions>
    </Dialog>
  );
}
