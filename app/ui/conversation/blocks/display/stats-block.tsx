import type { BlockOf } from '../../../../../common/blocks/block.ts';
import { Icon } from '../../../controls/icon.tsx';
import './stats-block.css';

const trendTones = { up: 'toned tone-ok', down: 'toned tone-error', flat: 'muted' };

export function StatsBlock({ items }: BlockOf<'stats'>) {
  return (
    <ul class="stats-block tiles">
      {items.map(({ value, label, delta, trend = 'flat', hint }, place) => (
        <li key={place} class="tile">
          <b>{value}</b>
          <span class="muted">{label}</span>
          {delta && (
            <span class={`marked ${trendTones[trend]}`}>
              {trend !== 'flat' && <Icon name={`arrow-${trend}`} size={12} title={trend} />}
              {delta}
            </span>
          )}
          {hint && <small>{hint}</small>}
        </li>
      ))}
    </ul>
  );
}
