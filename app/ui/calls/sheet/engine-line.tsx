import type { VoiceEngineId } from '../../../../common/records/voice-offer.ts';
import { Button } from '../../controls/button.tsx';
import { classes } from '../../controls/classes.ts';
import { Icon } from '../../controls/icon.tsx';
import { usePopover } from '../../controls/layers/use-popover.ts';
import { Menu } from '../../controls/menus/menu.tsx';
import { canCall } from '../../foundation/link/session.ts';
import { type CallEngines, chosenVoiceEngine, setVoiceEngine } from '../state/call-engines.ts';

/** The voice that the call will have, and the others. */
export function EngineLine({ engines, auto }: CallEngines) {
  const { button, popover } = usePopover();
  const picked = chosenVoiceEngine.value;
  const isAuto = picked === undefined;
  const chosen = engines.find(({ id }) => id === (picked ?? auto));
  const pick = (engine?: VoiceEngineId) => void setVoiceEngine(engine);
  const title = 'Voice for this call';
  const items = engines.map(({ id, label, available, why }) => ({
    label,
    description: available ? (id === auto ? 'Auto picks this one' : undefined) : (why ?? 'Not available now'),
    checked: !isAuto && id === picked,
    disabled: !available,
    onSelect: () => pick(id),
  }));
  const byItself = {
    label: 'Auto',
    description: 'The first that can run (Settings → Calls)',
    checked: isAuto,
    onSelect: () => pick(),
  };
  return (
    <>
      <Button
        variant="ghost"
        icon="sparkle"
        class={classes(chosen?.paid === 'api' && 'paid')}
        disabled={!canCall('settings.update')}
        {...button}
      >
        <span class="ellipsis">{chosen ? `Voice: ${chosen.label}` : 'No voice can run now'}</span>
        <Icon name="caret-down" size={12} />
      </Button>
      <Menu
        {...popover}
        label={title}
        placement="top-start"
        width={320}
        sections={[{ title, items }, { items: [byItself] }]}
      />
    </>
  );
}
