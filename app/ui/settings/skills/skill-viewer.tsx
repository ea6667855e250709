import type { SkillInfo } from '../../../../common/records/skill.ts';
import { Button } from '../../controls/button.tsx';
import { TextArea } from '../../controls/fields/text-field.tsx';
import { useLoad } from '../../controls/hooks/use-load.ts';
import { Dialog } from '../../controls/layers/dialog.tsx';
import { DialogActions } from '../../controls/layers/dialog-actions.tsx';
import { rpc } from '../../foundation/link/rpc.ts';

/** For a page that may not read the PC's files. */
export function SkillViewer({
  skill: { id, name, path, description },
  onClose,
}: {
  skill: SkillInfo;
  onClose(): void;
}) {
  const { data, error } = useLoad(() => rpc.call('skills.open', { id }), [id]);
  return (
    <Dialog open width={700} title={name} onClose={onClose}>
      <div class="stack">
        <small class="skill-location">{path}/SKILL.md</small>
        <p>{description}</p>
        <TextArea label="Skill text" rows={14} readOnly disabled={!data} value={data?.body ?? ''} onChange={() => {}} />
      </div>
      <DialogActions message={error ?? (data ? 'Read-only here' : 'Loading…')} tone={error ? 'error' : 'default'}>
        <Button large onClick={onClose}>
          Close
        </Button>
      </DialogActions>
    </Dialog>
  );
}
