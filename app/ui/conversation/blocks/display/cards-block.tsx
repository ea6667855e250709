import type { BlockOf, Card } from '../../../../../common/blocks/block.ts';
import { Icon } from '../../../controls/icon.tsx';
import { InlineMarkdown } from '../../../controls/markdown/markdown-view.tsx';
import { openLink } from '../../../foundation/addresses.ts';
import { ControlLabel } from '../control-label.tsx';
import { linkPlace } from '../link-place.ts';
import { BlockImage } from '../media/media-block.tsx';
import './cards-block.css';

export function CardsBlock({ items }: BlockOf<'cards'>) {
  return (
    <ul class="cards-block tiles">
      {items.map((card, place) => (
        <CardTile key={place} {...card} />
      ))}
    </ul>
  );
}

/** The title is the button, and stretches over the card. A link's true place is always written out. */
function CardTile({ title, text, url = '', image, meta }: Card) {
  const place = linkPlace(url);
  return (
    <li class="tile">
      {image && <BlockImage src={image} alt={title} />}
      {place ? (
        <button type="button" class="marked opens" title={url} onClick={() => openLink(url)}>
          <b class="grow">
            <ControlLabel text={title} />
          </b>
          <Icon name="caret-right" size={12} />
        </button>
      ) : (
        <b>
          <InlineMarkdown text={title} />
        </b>
      )}
      {text && <InlineMarkdown text={text} />}
      {meta && <small>{meta}</small>}
      {place && <small>{place}</small>}
    </li>
  );
}
