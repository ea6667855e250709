import { Icon } from '../../controls/icon.tsx';
import { ChipFrame } from './file-chip.tsx';

export function SecretChips({ ids, onRemove }: { ids: readonly string[]; onRemove?(id: string): void }) {
  if (ids.length === 0) return null;
  return (
    <div class="file-chips">
      {ids.map((id) => (
        <ChipFrame key={id} name="secret" onRemove={onRemove && (() => onRemove(id))}>
          <span>
            <Icon name="key" size={16} />
            Secret
          </span>
        </ChipFrame>
      ))}
    </div>
  );
}
