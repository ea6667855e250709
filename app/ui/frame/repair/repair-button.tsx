import type { ComponentProps } from 'preact';
import { Button } from '../../controls/button.tsx';
import type { RepairActions } from './use-repair-actions.ts';

/** While one action runs, the others wait. */
export function RepairButton({
  actions,
  kind,
  ...props
}: ComponentProps<typeof Button> & { actions: RepairActions; kind: string }) {
  return <Button busy={actions.busy === kind} disabled={actions.busy !== undefined} {...props} />;
}
