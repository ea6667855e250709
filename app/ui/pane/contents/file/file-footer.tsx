import type { ComponentChildren } from 'preact';
import { byteSizeText } from '../../../../../common/sizes.ts';
import { Button } from '../../../controls/button.tsx';
import { classes } from '../../../controls/classes.ts';
import { useContextMenu } from '../../../controls/menus/use-context-menu.ts';
import { modKeyPrefix } from '../../../foundation/platform.ts';
import { pathMenu } from '../path-menu.ts';
import type { PathPlace } from '../path-place.ts';
import { SaveCopyButton } from './save-copy-button.tsx';
import { fileStatusText, type TextFileModel } from './text-file-model.ts';

interface FileFooterProps {
  place: PathPlace;
  model: TextFileModel;
  children: ComponentChildren;
}

export function FileFooter({ place, model, children }: FileFooterProps) {
  const state = model.state.value;
  const { phase, size, dirty, fresh, changed, saving, error } = state;
  const menu = useContextMenu(() => pathMenu(place));
  const isText = phase === 'text';
  return (
    <footer class={classes(error && 'failed')} {...menu}>
      <span class={classes('save-dot', dirty && 'dirty')} role="img" aria-label={dirty ? 'Not saved' : 'Saved'} />
      <small role="status">{isText && fileStatusText(state, byteSizeText(size), modKeyPrefix)}</small>
      <div class="line">
        {changed && (
          <Button disabled={saving} onClick={() => model.load()}>
            Reload
          </Button>
        )}
        {isText && (dirty || fresh) && (
          <Button variant="primary" disabled={saving} onClick={() => model.save()}>
            Save
          </Button>
        )}
        {children}
        <SaveCopyButton place={place} disabled={!isText || fresh} />
      </div>
    </footer>
  );
}
