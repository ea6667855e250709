import { resolve } from 'node:path';
import { isCompanyId } from '../../../common/company-id.ts';
import { type CompanyStart, companyStarts } from '../../../common/records/company.ts';

/** The words by which one start of the app tells the next one what it is for. */
export const words = {
  /** Without showing the window. */
  background: '--background',
  /** By an entry of the system for the time after sign-in. */
  launcher: '--launcher',
  /** By the launcher run of another company. */
  launcherPeer: '--launcher-peer',
  /** In place of a process that ended unexpectedly. */
  restarted: '--restarted',
  updated: '--updated',
} as const;

const values = { company: '--company=', data: '--data=', ticket: '--repair-ticket=', start: '--start=' } as const;

export type LaunchWords = Record<keyof typeof words, boolean> & {
  /** Null for the first company; nothing when the word names no possible one. */
  company?: string | null;
  /** The first company's folder, where it is not the usual one. */
  data?: string;
  ticket?: string;
  start?: CompanyStart;
};

export function readLaunchWords(args: readonly string[]): LaunchWords {
  const textOf = (name: keyof typeof values) =>
    args.find((arg) => arg.startsWith(values[name]))?.slice(values[name].length);
  const has = (name: keyof typeof words) => args.includes(words[name]);
  const [company = null, data, start] = [textOf('company'), textOf('data'), textOf('start')];
  return {
    background: has('background'),
    launcher: has('launcher'),
    launcherPeer: has('launcherPeer'),
    restarted: has('restarted'),
    updated: has('updated'),
    company: company === null || isCompanyId(company) ? company : undefined,
    data: data ? resolve(data) : undefined,
    ticket: textOf('ticket'),
    start: companyStarts.find((known) => known === start),
  };
}

export const usage = `Tamsel runs a small company of AI agents on this computer.

usage: tamsel [options]
  --data=<folder>     opens the company in this folder, or begins one there
  --company=<id>      opens another company of this computer
  --background        starts without showing the window
  --help              prints this`;

/** The first word that no start of the app knows, or that names nothing: the app would open another company. */
export function strangeWord(args: readonly string[]): string | undefined {
  const known = [...Object.values(words)] as string[];
  const hasValue = (arg: string) => Object.values(values).some((name) => arg.startsWith(name) && arg !== name);
  return args.find((arg) => !known.includes(arg) && !(hasValue(arg) && readLaunchWords([arg]).company !== undefined));
}

export const companyWord = (id: string | null): string[] => (id === null ? [] : [values.company + id]);
export const ticketWord = (id: string): string => values.ticket + id;
export const startWord = (start: CompanyStart): string => values.start + start;
export const dataWord = (folder: string): string => values.data + folder;
