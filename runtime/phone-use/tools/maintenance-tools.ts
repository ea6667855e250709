import { stat } from 'node:fs/promises';
import { is } from '../../../common/fields/is.ts';
import { firstChars } from '../../../common/text/cut-text.ts';
import { defineTool } from '../../tools/define-tool.ts';
import { baseFolder, resolveInside, workspacePath } from '../../tools/files/workspace-paths.ts';
import { errorResult, jsonResult } from '../../tools/tool-result.ts';
import { appActions } from '../maintenance/apps.ts';
import { logPriorities } from '../maintenance/phone-log.ts';
import { ofPhone, phoneEffect } from './tool-parts.ts';

const serial = is
  .text(120)
  .maybe()
  .about('ADB serial from phone.devices; required if multiple devices or a Tamsel app phone are attached.');

function short(text = ''): string {
  return firstChars(text, 100);
}

function target(name: string | undefined): string {
  return short(name) || 'the ADB phone';
}

export const phoneStatusTool = defineTool({
  name: 'phone.status',
  description:
    'Shows a phone’s ADB connection, display and power state, battery, Android version and model; can wait for it to come online.',
  fields: { serial, waitS: is.integer(0, 60).maybe().about('Seconds to wait for ADB online; default 0.') },
  ...ofPhone,
  does: 'reads',
  shows: 'inside',
  describe: (args, context) => phoneEffect(`Read Android status ${short(args.serial)}`, context, true),
  run: ({ serial: wanted, waitS }, { services: { phoneUse }, signal }) =>
    phoneUse.maintain(wanted, { kind: 'status', waitS }, signal),
});

export const installOnPhoneTool = defineTool({
  name: 'phone.install',
  description:
    'Installs one APK from the workspace onto a phone over ADB and reports its package and version; requires Android SDK Build-Tools.',
  fields: { serial, apk: is.text(1024).about('APK path inside the workspace on the selected PC.') },
  ...ofPhone,
  does: 'sends',
  shows: 'inside',
  needs: {
    gate: 'phone',
    more: ({ apk }, context) => [{ capability: 'read', path: workspacePath(context, apk) }],
    byOt: [],
  },
  refusedNow: (_, { apk }) => (/\.apk$/i.test(apk) ? undefined : 'Pass an .apk file in the workspace.'),
  describe: ({ apk, serial: wanted }, context) =>
    phoneEffect(`Install APK ${short(apk)} on ${target(wanted)}`, context),
  async run({ apk, serial: wanted }, context) {
    const path = resolveInside(baseFolder(context), apk);
    const file = await stat(path).catch(() => undefined);
    if (!/\.apk$/i.test(path) || !file?.isFile()) {
      return errorResult('The APK must be an existing file in the workspace.');
    }
    const { services, signal } = context;
    return jsonResult(await services.phoneUse.maintain(wanted, { kind: 'install', apk: path }, signal));
  },
});

export const phoneSettingTool = defineTool({
  name: 'phone.setting',
  description: 'Reads or writes one system, secure or global Android setting on a phone over ADB.',
  fields: {
    serial,
    action: is.oneOf(['get', 'put']),
    namespace: is.oneOf(['system', 'secure', 'global']),
    key: is.text(128),
    value: is.text(2048).maybe().about('Required for put; omitted for get.'),
  },
  ...ofPhone,
  does: 'sends',
  shows: 'inside',
  hideArgs: ['value'],
  describe({ action, namespace, key, serial: wanted }, context) {
    const isRead = action === 'get';
    const summary = `${isRead ? 'Read' : 'Change'} ${namespace} Android setting ${short(key)} on ${target(wanted)}`;
    return phoneEffect(summary, context, isRead);
  },
  run: ({ serial: wanted, ...request }, { services: { phoneUse }, signal }) =>
    phoneUse.maintain(wanted, { kind: 'setting', ...request }, signal),
});

export const phoneAppsTool = defineTool({
  name: 'phone.apps',
  description:
    'Lists apps or enables, disables, force-stops, uninstalls or clears one Android package on a phone over ADB. Uninstall and clear cannot be undone: first confirm the serial (its model shows in phone.status) and the exact package name.',
  fields: {
    serial,
    action: is.oneOf(appActions),
    package: is.text(255).maybe().about('Required except for list.'),
    filter: is.text(255).maybe().about('Case-insensitive package search, for list only.'),
    thirdParty: is.boolean.maybe().about('For list only: omit system apps.'),
  },
  ...ofPhone,
  does: 'sends',
  shows: 'inside',
  describe: ({ action, package: name, serial: wanted }, context) =>
    phoneEffect(
      `Android apps: ${action} ${short(name)} on ${target(wanted)}`,
      context,
      ['list', 'enable', 'disable'].includes(action),
    ),
  run: ({ serial: wanted, ...request }, { services: { phoneUse }, signal }) =>
    phoneUse.maintain(wanted, { kind: 'apps', ...request }, signal),
});

export const phoneLogTool = defineTool({
  name: 'phone.logcat',
  description:
    'Reads a capped tail of recent Android logs from a phone over ADB, optionally filtered by tag, priority, running main app process or time.',
  fields: {
    serial,
    count: is.integer(1, 500).maybe().about('Default 100; large results are also capped by size.'),
    tag: is.text(80).maybe(),
    package: is.text(255).maybe().about('Exact package name; logs for its currently running main process only.'),
    priority: is.oneOf(logPriorities).maybe(),
    since: is.text(40).maybe().about('ISO timestamp with a time zone.'),
  },
  ...ofPhone,
  does: 'reads',
  shows: 'inside',
  describe: ({ package: name, tag }, context) => phoneEffect(`Read Android logs ${short(name ?? tag)}`, context, true),
  run: ({ serial: wanted, ...request }, { services: { phoneUse }, signal }) =>
    phoneUse.maintain(wanted, { kind: 'logcat', ...request }, signal),
});

export const phoneEmulatorTool = defineTool({
  name: 'phone.emulator',
  description:
    'Lists Android virtual devices, boots one with or without a window, stops one Tamsel started, or reports online emulator connections on this PC.',
  fields: {
    action: is.oneOf(['list', 'boot', 'stop', 'status']),
    avd: is.text(120).maybe().about('Virtual device name from list; required for boot and stop.'),
    headless: is.boolean.maybe().about('Boot only; default true (no window or sound).'),
  },
  ...ofPhone,
  does: 'sends',
  shows: 'inside',
  describe: ({ action, avd }, context) =>
    phoneEffect(`Android emulator: ${action} ${short(avd)}`, context, action === 'list' || action === 'status'),
  run: (request, { services: { phoneUse }, signal }) => phoneUse.emulators.run(request, signal),
});
