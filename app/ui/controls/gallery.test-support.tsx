// A page of nothing but controls, for the tests that try them in a browser.
import '../tokens.css';
import '../base.css';
import '../forced-colors.css';
import { signal } from '@preact/signals';
import { render } from 'preact';
import { watchCompactLayout } from '../foundation/layout.ts';
import { Badge } from './badge.tsx';
import { Button, IconButton } from './button.tsx';
import { Callout } from './callout.tsx';
import { Chip, RemovableChip } from './chip.tsx';
import { Checkbox } from './choices/checkbox.tsx';
import { Segmented } from './choices/segmented.tsx';
import { Switch } from './choices/switch.tsx';
import { Tabs } from './choices/tabs.tsx';
import { CopyBox } from './copy-box.tsx';
import { PxStepper } from './fields/px-stepper.tsx';
import { TextArea, TextField } from './fields/text-field.tsx';
import { askChoice, askText, confirmDialog } from './layers/ask.ts';
import { AskDialog } from './layers/ask-dialog.tsx';
import { Dialog } from './layers/dialog.tsx';
import { DialogActions } from './layers/dialog-actions.tsx';
import { Popover } from './layers/popover.tsx';
import { usePopover } from './layers/use-popover.ts';
import { Card } from './layout/card.tsx';
import { SettingsGroup } from './layout/group.tsx';
import { ListRow } from './layout/list-row.tsx';
import { Page } from './layout/page.tsx';
import { SettingsRow } from './layout/settings-row.tsx';
import { ContextMenuHost } from './menus/context-menu-host.tsx';
import { Menu } from './menus/menu.tsx';
import type { MenuSection } from './menus/menu-sections.ts';
import { useContextMenu } from './menus/use-context-menu.ts';
import { Meter } from './meter.tsx';
import { addNoticeProvider } from './notices/notices.ts';
import { StatusHost } from './notices/status-host.tsx';
import { toastError, toastNotices } from './notices/toasts.ts';
import { ProgressRing } from './progress-ring.tsx';
import { Select } from './select/select.tsx';
import { Tag } from './tag.tsx';

const said = signal<string[]>([]);
const formOpen = signal(false);
const on = signal(true);
const text = signal('');
const fruit = signal('Apple');

const say = (what: unknown) => (said.value = [...said.value, String(what)]);
const fruits = ['Apple', 'Banana', 'Blueberry', 'Cherry'].map((value) => ({ value, label: value }));
const chosen = () => ({ value: fruit.value, options: fruits, onChange: (value: string) => say((fruit.value = value)) });
const checked = () => ({ checked: on.value, onChange: (value: boolean) => (on.value = value) });
const typed = () => ({ value: text.value, onChange: (value: string) => (text.value = value) });

const sections: MenuSection[] = [
  {
    items: [
      { label: 'Move up', icon: 'arrow-up', hint: 'Alt+↑', disabled: true, onSelect: () => say('up') },
      {
        label: 'Rename',
        icon: 'pencil-simple',
        onSelect: () => askText({ title: 'Rename', label: 'Name', maxChars: 80 }).then(say),
      },
    ],
  },
  { items: [{ label: 'Remove', icon: 'trash', danger: true, onSelect: () => say('removed') }] },
];

function Layers() {
  const menu = usePopover();
  const panel = usePopover('dialog');
  return (
    <div class="line wrap">
      <IconButton icon="dots-three" size="small" label="More" {...menu.button} />
      <Menu {...menu.popover} label="More" sections={sections} />
      <Chip caret {...panel.button}>
        Plan
      </Chip>
      <Popover {...panel.popover} label="Plan" width={280} class="stack">
        <Meter label="5 hours" value={72} reading="72% left" note="resets today 16:20" />
        <Select label="Fruit of the plan" {...chosen()} />
      </Popover>
    </div>
  );
}

function Asks() {
  const choices = [
    { value: 'all', label: 'On all PCs', hint: 'Every PC gets it' },
    { value: 'this', label: 'Only on this PC' },
  ];
  const replace = () =>
    [confirmDialog({ title: 'First' }), confirmDialog({ title: 'Second' })].map((answer) => answer.then(say));
  return (
    <div class="line wrap">
      <Button variant="primary" onClick={() => (formOpen.value = true)}>
        Edit
      </Button>
      <Button
        danger
        onClick={() => confirmDialog({ title: 'Erase?', body: 'It is gone for good.', careful: true }).then(say)}
      >
        Erase
      </Button>
      <Button onClick={() => askChoice({ title: 'Use where?', choices, value: 'all' }).then(say)}>Use</Button>
      <Button onClick={replace}>Ask twice</Button>
      <Button variant="ghost" onClick={() => toastError(new Error('The disk is full'), 'Could not export')}>
        Export
      </Button>
      <Button busy>Busy</Button>
    </div>
  );
}

function Gallery() {
  const close = () => (formOpen.value = false);
  return (
    <main style={{ display: 'flex', height: '100%', background: 'var(--surface)' }}>
      <Page>
        <Card>
          <Asks />
          <Layers />
        </Card>
        <ListRow
          icon="user"
          label="Vera"
          hint="Writing the second mail…"
          onClick={() => say('opened')}
          {...useContextMenu(() => sections)}
        >
          <Badge count={150} />
        </ListRow>
        <SettingsGroup
          title="Rows"
          hint="Things to set."
          actions={
            <RemovableChip tone="info" icon="bell" removeLabel="Remove the time" onRemove={close}>
              today 15:00
            </RemovableChip>
          }
        >
          <SettingsRow icon="plug" label="Sync" hint="Only this PC uses it" tags={<Tag tone="ok">Connected</Tag>}>
            <Switch label="Sync" {...checked()} />
          </SettingsRow>
          <SettingsRow label="Fruit">
            <Select label="Fruit" {...chosen()} />
          </SettingsRow>
          <SettingsRow label="Snack">
            <Segmented label="Snack" {...chosen()} />
          </SettingsRow>
          <SettingsRow label="Text">
            <PxStepper label="Text" value={14} min={10} max={24} onCommit={() => 14} />
          </SettingsRow>
          <SettingsRow label="Row">
            <ProgressRing value={72} size={28}>
              72
            </ProgressRing>
          </SettingsRow>
        </SettingsGroup>
        <div class="stack">
          <Tabs label="Fruits" {...chosen()} />
          <Callout tone="warn">Both venues are held until Friday.</Callout>
          <CopyBox text="https://example.org/join" />
          <output>{said.value.join(' ')}</output>
        </div>
      </Page>
      <Dialog open={formOpen.value} onClose={close} title="Edit">
        <div class="stack">
          <TextField autofocus label="Email" problem="Not an email address" {...typed()} />
          <TextArea label="About" hint="Your agents read this." {...typed()} />
          <Select label="Fruit of the form" {...chosen()} />
          <Checkbox label="Tell me" hint="Once a day" {...checked()} />
          <Layers />
        </div>
        <DialogActions message="">
          <Button large onClick={close}>
            Cancel
          </Button>
          <Button large variant="primary" onClick={close}>
            Save
          </Button>
        </DialogActions>
      </Dialog>
      <AskDialog />
      <ContextMenuHost />
      <StatusHost />
    </main>
  );
}

watchCompactLayout();
addNoticeProvider(toastNotices);
render(<Gallery />, document.getElementById('app') ?? document.body);
