import type { BlockOf } from '../../../../../common/blocks/block.ts';
import { stepStatusWords } from '../../../../../common/blocks/message/block-words.ts';
import { InlineMarkdown } from '../../../controls/markdown/markdown-view.tsx';
import { StatusCircle } from '../status-circle.tsx';
import './sequence-blocks.css';

export function StepsBlock({ items }: BlockOf<'steps'>) {
  return (
    <ol class="block-sequence">
      {items.map(({ title, text, status = 'todo' }, place) => (
        <li key={place}>
          <StatusCircle status={status} />
          <div>
            <InlineMarkdown text={title} />
            <span class="spoken"> ({stepStatusWords[status]})</span>
            {text && (
              <small>
                <InlineMarkdown text={text} />
              </small>
            )}
          </div>
        </li>
      ))}
    </ol>
  );
}

export function TimelineBlock({ items }: BlockOf<'timeline'>) {
  return (
    <ol class="block-sequence dated">
      {items.map(({ date, title, text }, place) => (
        <li key={place}>
          <span class="muted">{date}</span>
          <span class="point" />
          <div>
            <InlineMarkdown text={title} />
            {text && (
              <small>
                <InlineMarkdown text={text} />
              </small>
            )}
          </div>
        </li>
      ))}
    </ol>
  );
}
