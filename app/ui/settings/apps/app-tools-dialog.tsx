import type { ConnectedApp } from '../../../../common/records/connected-app.ts';
import { Button } from '../../controls/button.tsx';
import { Dialog } from '../../controls/layers/dialog.tsx';
import { DialogActions } from '../../controls/layers/dialog-actions.tsx';
import { toolCount } from './app-texts.ts';

export function AppToolsDialog({ app, onClose }: { app: ConnectedApp | undefined; onClose(): void }) {
  return (
    <Dialog open={app !== undefined} width={520} title={app && `${app.name}: ${toolCount(app)}`} onClose={onClose}>
      {app && <ToolList app={app} />}
      <DialogActions>
        <Button large variant="primary" autofocus onClick={onClose}>
          Done
        </Button>
      </DialogActions>
    </Dialog>
  );
}

/** Only the first titles come with the record. */
function ToolList({ app: { tools, toolNames } }: { app: ConnectedApp }) {
  const more = tools - toolNames.length;
  return (
    <ul class="stack">
      {toolNames.map((title, index) => (
        <li key={index} class="ellipsis" title={title}>
          {title}
        </li>
      ))}
      {toolNames.length === 0 && <li class="muted">The app lists its tools once it is connected</li>}
      {toolNames.length > 0 && more > 0 && <li class="muted">and {more} more</li>}
    </ul>
  );
}
