import './tab-bar.css';
import { Badge } from '../../controls/badge.tsx';
import { Icon } from '../../controls/icon.tsx';
import { isCurrent, offeredDestinations, railDestinations } from '../destinations/destinations.ts';
import { areaTitles } from '../views/areas.ts';

/** Shown once there is more than one place to go. */
export function TabBar() {
  const keys = offeredDestinations.value;
  if (keys.length < 2) return null;
  return (
    <nav class="tab-bar" aria-label="Main" style={{ '--tabs': keys.length }}>
      {keys.map((key) => {
        const { icon, open, badge } = railDestinations[key];
        const count = badge?.() ?? 0;
        return (
          <button
            key={key}
            type="button"
            data-nav={key}
            aria-current={isCurrent(key) ? 'page' : undefined}
            onClick={open}
          >
            <Icon name={icon} size={22} />
            {areaTitles[key]}
            <Badge count={count} label={`${count} in ${areaTitles[key]}`} />
          </button>
        );
      })}
    </nav>
  );
}
