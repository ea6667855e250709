import { useId, useState } from 'preact/hooks';
import type { HomeFolder } from '../../../common/desktop/desktop-api.ts';
import { maxAgentName, maxAgentRole } from '../../../common/written-limits.ts';
import { Button } from '../controls/button.tsx';
import { TextField } from '../controls/fields/text-field.tsx';
import { useBusyAction } from '../controls/hooks/use-busy-action.ts';
import { Dialog } from '../controls/layers/dialog.tsx';
import { DialogActions } from '../controls/layers/dialog-actions.tsx';
import { desktopApi } from '../foundation/hosts.ts';
import { rpc } from '../foundation/link/rpc.ts';
import { session } from '../foundation/link/session.ts';
import { newAgentOpen } from '../foundation/page-signals.ts';
import { goTo } from '../foundation/routes/router.ts';
import { putAgent } from './menus/change-agent.ts';

const pickFolder = desktopApi?.files?.pickFolder;

export function NewAgentDialog() {
  const formId = useId();
  const [role, setRole] = useState('');
  const [name, setName] = useState('');
  const [home, setHome] = useState<HomeFolder>();
  const [picking, runPick] = useBusyAction();
  const [creating, run] = useBusyAction();
  const busy = picking || creating;
  const [refusals, setRefusals] = useState(0);

  /** Escape has closed the dialog before it asks: one that must stay is opened anew. */
  function close(): void {
    if (busy) setRefusals(refusals + 1);
    else newAgentOpen.value = false;
  }

  /** What was typed stays; what the last folder suggested goes with it. */
  function takeHome(folder: HomeFolder | undefined): void {
    if (!name.trim() || name === home?.name) setName(folder?.name ?? '');
    if (!role.trim() || role === home?.role) setRole(folder?.role ?? '');
    setHome(folder);
  }

  async function chooseHome(): Promise<void> {
    const folder = await runPick(() => pickFolder?.('agent-home'), 'Could not choose a home folder');
    if (folder) takeHome(folder);
  }

  async function create(event: Event): Promise<void> {
    event.preventDefault();
    if (!role.trim() || busy) return;
    const params = { role: role.trim(), name: name.trim() || undefined, home: home?.home };
    const agent = await run(() => rpc.call('agents.create', params).then(putAgent), 'Agent could not be created');
    if (!agent) return;
    newAgentOpen.value = false;
    goTo.agent(agent.id);
  }

  return (
    <Dialog key={refusals} open title="New agent" width={440} onClose={close}>
      <form id={formId} class="stack" onSubmit={create}>
        <TextField label="Role" autofocus required maxChars={maxAgentRole} value={role} onChange={setRole} />
        <TextField label="Name" placeholder="Optional" maxChars={maxAgentName} value={name} onChange={setName} />
        {home && <TextField label="Home folder" readOnly title={home.home} value={home.home} onChange={() => {}} />}
        {pickFolder && session.value?.kind === 'owner' && (
          <div class="line">
            <Button large busy={picking} disabled={creating} onClick={chooseHome}>
              {home ? 'Change folder…' : 'Home folder…'}
            </Button>
            {home && (
              <Button large variant="ghost" disabled={busy} onClick={() => takeHome(undefined)}>
                Remove folder
              </Button>
            )}
          </div>
        )}
      </form>
      <DialogActions>
        <Button large disabled={busy} onClick={close}>
          Cancel
        </Button>
        <Button large type="submit" form={formId} variant="primary" busy={creating} disabled={picking || !role.trim()}>
          Create
        </Button>
      </DialogActions>
    </Dialog>
  );
}
