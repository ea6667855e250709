import { Button } from '../../../../../controls/button.tsx';
import { useBusyAction } from '../../../../../controls/hooks/use-busy-action.ts';
import { Icon } from '../../../../../controls/icon.tsx';
import type { Line } from '../../../../../data/lines/line.ts';
import { canSaveSecretFrom, saveSecretFromMessage } from './save-secret.ts';

interface HiddenKeysBarProps {
  message: Line;
  count: number;
  shown: boolean;
  onShow(shown: boolean): void;
}

export function HiddenKeysBar({ message, count, shown, onShow }: HiddenKeysBarProps) {
  const [saving, run] = useBusyAction();
  return (
    <div class="hidden-keys">
      <Icon name="key" size={14} />
      {count === 1 ? 'A key is hidden here' : `${count} keys are hidden here`}
      <Button variant="ghost" onClick={() => onShow(!shown)}>
        {shown ? 'Hide' : 'Show'}
      </Button>
      {canSaveSecretFrom(message) && (
        <Button busy={saving} onClick={() => run(() => saveSecretFromMessage(message))}>
          Save as secret
        </Button>
      )}
    </div>
  );
}
