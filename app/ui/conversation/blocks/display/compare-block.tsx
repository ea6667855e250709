import type { BlockOf } from '../../../../../common/blocks/block.ts';
import { classes } from '../../../controls/classes.ts';
import { Icon } from '../../../controls/icon.tsx';
import { InlineMarkdown } from '../../../controls/markdown/markdown-view.tsx';
import './compare-block.css';

export function CompareBlock({ options }: BlockOf<'compare'>) {
  const picked = options.findIndex(({ pick }) => pick);
  return (
    <div class="compare-block tiles">
      {options.map(({ name, facts = {}, pros = [], cons = [] }, place) => (
        <div key={place} class={classes('tile', place === picked && 'picked')}>
          <div class="spread">
            <b>{name}</b>
            {place === picked && (
              <b class="marked pick">
                <Icon name="check" size={12} />
                Pick
              </b>
            )}
          </div>
          {Object.keys(facts).length > 0 && (
            <dl>
              {Object.entries(facts).map(([term, value]) => (
                <div key={term} class="spread">
                  <dt class="muted">{term}</dt>
                  <dd>
                    <InlineMarkdown text={value} />
                  </dd>
                </div>
              ))}
            </dl>
          )}
          <Points points={pros} good />
          <Points points={cons} />
        </div>
      ))}
    </div>
  );
}

function Points({ points, good }: { points: string[]; good?: boolean }) {
  if (points.length === 0) return null;
  return (
    <ul aria-label={good ? 'Pros' : 'Cons'}>
      {points.map((point, place) => (
        <li key={place} class="marked">
          <Icon name={good ? 'plus' : 'x'} size={12} class={good ? 'toned tone-ok' : 'toned tone-error'} />
          <InlineMarkdown text={point} />
        </li>
      ))}
    </ul>
  );
}
