import type { StepStatus } from '../../../../common/blocks/block.ts';
import { Icon } from '../../controls/icon.tsx';
import './status-circle.css';

export function StatusCircle({ status = 'todo' }: { status?: StepStatus }) {
  return (
    <span class="status-circle" data-status={status}>
      {status === 'done' && <Icon name="check" size={11} />}
      {status === 'failed' && <Icon name="x" size={11} />}
    </span>
  );
}
