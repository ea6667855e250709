import { enterSends } from '../../data/settings.ts';
import './shortcuts-dialog.css';
import { Dialog } from '../../controls/layers/dialog.tsx';
import { feedbackAvailable } from '../../feedback/feedback-receiver.ts';
import { desktopApi } from '../../foundation/hosts.ts';
import { shortcutsOpen } from '../../foundation/page-signals.ts';
import { isPcWindow, osName } from '../../foundation/platform.ts';
import { shortcutGroups } from './shortcut-groups.ts';

export function ShortcutsDialog() {
  return (
    <Dialog
      open={shortcutsOpen.value}
      onClose={() => (shortcutsOpen.value = false)}
      title="Keyboard shortcuts"
      width={440}
    >
      <ShortcutsHelp />
    </Dialog>
  );
}

function ShortcutsHelp() {
  const { groups, note } = shortcutGroups({
    mac: osName === 'mac',
    desktopApp: isPcWindow,
    enterSends: enterSends.value,
    feedback: desktopApi?.onFeedbackKey !== undefined && feedbackAvailable(),
  });
  return (
    <div class="shortcuts-help stack">
      {groups.map(({ title, rows }) => (
        <section key={title}>
          <h3>{title}</h3>
          <ul>
            {rows.map(({ label, keys }) => (
              <li key={label}>
                {label}
                <kbd>{keys}</kbd>
              </li>
            ))}
          </ul>
        </section>
      ))}
      {note && <small>{note}</small>}
    </div>
  );
}
