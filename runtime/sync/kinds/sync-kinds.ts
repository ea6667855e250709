import type { Services } from '../../services.ts';
import { BrowserStateKind } from '../browser-states/browser-state-kind.ts';
import { DataFilesKind } from '../files/data/data-files-kind.ts';
import { HomeProjectsKind } from '../files/home/home-kind.ts';
import { ContextRecordKind } from '../ledger/record-kind.ts';
import { blocksKind } from './blocks/blocks-kind.ts';
import { listKinds } from './lists/list-kinds.ts';
import { LoginsKind } from './logins/logins-kind.ts';
import { PushKeysKind } from './push/push-keys-kind.ts';
import { SubscriptionsKind } from './push/subscriptions-kind.ts';
import { ReadingsKind } from './readings/readings-kind.ts';
import { SecretsKind } from './secrets/secrets-kind.ts';
import { SettingsKind } from './settings/settings-kind.ts';
import type { SyncKind } from './sync-kind.ts';
import { tableKinds } from './tables/table-kinds.ts';
import { SideTabsKind } from './tabs/side-tabs-kind.ts';
import { wordsKind } from './words/words-kind.ts';

/**
 * Everything that the company's devices share, in the order in which it is sent and applied: users, devices, files, spaces,
 * people, conversations, agents, tasks, schedules, accounts, messages, chat_notes, knowledge, calendar_events, reads,
 * blocks, words, record, secrets, settings, tabs, readings, logins, file, home, browser, vapid, push.
 */
export function syncKinds(services: Services): SyncKind[] {
  return [
    ...listKinds(services),
    ...tableKinds(services),
    blocksKind(services),
    wordsKind(services),
    new ContextRecordKind(services),
    new SecretsKind(services),
    new SettingsKind(services),
    new SideTabsKind(services),
    new ReadingsKind(services),
    new LoginsKind(services),
    new DataFilesKind(services),
    new HomeProjectsKind(services),
    new BrowserStateKind(services),
    new PushKeysKind(services),
    new SubscriptionsKind(services),
  ];
}
