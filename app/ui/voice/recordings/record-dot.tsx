import { classes } from '../../controls/classes.ts';
import './record-dot.css';

/** Stands before words that say the same. */
export function RecordDot({ started }: { started: boolean }) {
  return <i class={classes('record-dot', !started && 'starting')} />;
}
