import { IconButton } from '../../controls/button.tsx';

type Step = 'back' | 'forward' | 'reload';

/** Steps through the pages of a browser that runs elsewhere. `can` says which of them it would take. */
export function SteerButtons({ can, onStep }: { can: Record<Step, boolean>; onStep(step: Step): void }) {
  const button = (step: Step, label: string, icon: 'caret-left' | 'caret-right' | 'arrow-clockwise') => (
    <IconButton icon={icon} size="small" label={label} disabled={!can[step]} onClick={() => onStep(step)} />
  );
  return (
    <>
      {button('back', 'Back', 'caret-left')}
      {button('forward', 'Forward', 'caret-right')}
      {button('reload', 'Reload', 'arrow-clockwise')}
    </>
  );
}
