import type { FunctionComponent } from 'preact';
import { useState } from 'preact/hooks';
import type { CatalogueApp } from '../../../../../common/connectors/app-catalogue.ts';
import { findCatalogApps } from '../../../../../common/connectors/app-catalogue.ts';
import { Button } from '../../../controls/button.tsx';
import { SearchField } from '../../../controls/fields/search-field.tsx';
import { Dialog } from '../../../controls/layers/dialog.tsx';
import { Group } from '../../../controls/layout/group.tsx';
import { Rows } from '../../../controls/layout/rows.tsx';
import { SettingsRow } from '../../../controls/layout/settings-row.tsx';
import { canCall } from '../../../foundation/link/session.ts';
import { pcText } from '../../../foundation/pc-text.ts';
import { isOnPc } from '../../../foundation/platform.ts';
import { askManager } from '../../../tasks/ask-manager.ts';
import type { TokenTarget } from '../token-dialog.tsx';
import { AddByAddressForm } from './add-by-address-form.tsx';
import { AddMailForm } from './add-mail-form.tsx';
import { addServers } from './add-servers.ts';
import { CatalogRow } from './catalog-row.tsx';
import { PasteJsonForm } from './paste-json-form.tsx';

interface Way {
  title: string;
  Form: FunctionComponent<{ onClose(): void }>;
}

const ways = {
  address: { title: 'Add by address', Form: AddByAddressForm },
  paste: { title: 'Paste JSON', Form: PasteJsonForm },
  mail: { title: 'Add email', Form: AddMailForm },
} satisfies Record<string, Way>;

export function AddAppSection({ onToken }: { onToken(target: TokenTarget): void }) {
  const [search, setSearch] = useState('');
  const [way, setWay] = useState<Way>();
  const found = findCatalogApps(search);
  const close = () => setWay(undefined);
  const opener = (to: Way, label: string) => (
    <Button aria-haspopup="dialog" aria-label={to.title} onClick={() => setWay(to)}>
      {label}
    </Button>
  );
  return (
    <Group id="apps-add" title="Add an app">
      <SearchField label="Search apps" placeholder="Search apps" query={search} onQuery={setSearch} />
      <Rows>
        {found.map((app) => (
          <CatalogRow key={app.name} app={app} onToken={() => onToken(catalogueTarget(app))} />
        ))}
        {found.length === 0 && (
          <SettingsRow
            label={`"${search.trim()}" is not in this list`}
            hint="The AI can look for its MCP server or call its API directly"
          >
            <Button onClick={() => askManager(`Connect an app: ${search.trim()}`)}>Ask the AI</Button>
          </SettingsRow>
        )}
      </Rows>
      <Rows>
        <SettingsRow label="Add by address" hint={addressHint()}>
          {opener(ways.address, 'Add')}
        </SettingsRow>
        <SettingsRow
          label="Paste JSON"
          hint={`An mcpServers block; commands run on ${isOnPc ? 'this' : 'your'} PC and OAuth sign-in opens there`}
        >
          {opener(ways.paste, 'Paste')}
        </SettingsRow>
        {canCall('files.writePath') && canCall('system.root') && (
          <SettingsRow label="Add email" hint="A mailbox agents read, sort, draft and send from">
            {opener(ways.mail, 'Add')}
          </SettingsRow>
        )}
      </Rows>
      <Dialog open={way !== undefined} width={520} title={way?.title} onClose={close}>
        {way && <way.Form onClose={close} />}
      </Dialog>
    </Group>
  );
}

function addressHint(): string {
  if (isOnPc) return pcText('Web servers connect remotely; commands and OAuth sign-in run on this PC');
  return canCall('files.writePath')
    ? 'Web servers connect remotely; commands run on your PC, and a sign-in opens in its browser'
    : 'Add HTTP servers from the phone; local commands and OAuth sign-in run on the PC';
}

function catalogueTarget({ name, url, tokenHint }: CatalogueApp): TokenTarget {
  const connect = (token: string) =>
    addServers([{ name, entry: { url, headers: { Authorization: `Bearer ${token}` } } }]);
  return { name, hint: tokenHint, connect };
}
