import './meter.css';
import { clamp } from '../../../common/clamp.ts';
import type { Tone } from './tone.ts';

interface MeterProps {
  label: string;
  /** 0 to 100 */
  value: number;
  /** The value in words: "72% left". */
  reading: string;
  note?: string;
  tone?: Tone;
}

export function Meter({ label, value, reading, note, tone = 'default' }: MeterProps) {
  return (
    <div class={`meter tone-${tone}`}>
      <span>{label}</span>
      <span>{reading}</span>
      <div style={{ '--value': `${clamp(value, 0, 100)}%` }} />
      {note && <small>{note}</small>}
    </div>
  );
}
