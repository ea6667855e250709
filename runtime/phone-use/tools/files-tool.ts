import { throwBadRequest } from '../../../common/errors.ts';
import { is } from '../../../common/fields/is.ts';
import { secondMs } from '../../../common/time/durations.ts';
import { defineTool } from '../../tools/define-tool.ts';
import { baseFolder, resolveInside, workspacePath } from '../../tools/files/workspace-paths.ts';
import { msToAnswer } from '../../tools/tool-context.ts';
import { jsonResult } from '../../tools/tool-result.ts';
import { label, ofPhone, phoneEffect, serialField } from './tool-parts.ts';

const longestPath = 1024;
const statusEveryMs = 1.5 * secondMs;
const noLocal = 'Set local to the source (push) or destination (pull) file on this PC.';

export const phoneFilesTool = defineTool({
  name: 'phone.files',
  description:
    'List and copy shared files on a linked Android phone with the Tamsel website app. If files are off, ask the person to approve on the phone (notification or Settings › Devices › Shared files); never approve for them.',
  fields: {
    action: is.oneOf(['list', 'pull', 'push']),
    path: is
      .text(longestPath)
      .about('Phone path relative to primary shared storage, like DCIM/Camera. Use "." for its root.'),
    local: is
      .text(longestPath)
      .schema({ minLength: 1 })
      .maybe()
      .about('Required for pull/push: the full filename inside the workspace on the selected PC. No overwrite.'),
    after: is
      .text(longestPath)
      .maybe()
      .about('For list only: pass the previous result’s next value to continue listing.'),
    serial: serialField,
  },
  ...ofPhone,
  does: 'sends',
  shows: 'inside',
  needs: {
    gate: 'phone',
    more: ({ action, local }, context) =>
      local === undefined || action === 'list'
        ? []
        : [{ capability: action === 'push' ? 'read' : 'write', path: workspacePath(context, local) }],
    byOt: [],
  },
  refusedNow(_, { action, local, after }) {
    if (action === 'list') return local === undefined ? undefined : 'Use local only with pull or push.';
    if (after !== undefined) return 'Use after only with list.';
    return local ? undefined : noLocal;
  },
  describe: ({ action, path }, context) =>
    phoneEffect(`Phone files: ${action} ${label(path)}`, context, action !== 'push'),
  async run({ action, path, local, after, serial }, context) {
    const { services, agent, signal, status } = context;
    const { phoneUse } = services;
    const call = { by: agent.name, signal, msLeft: () => msToAnswer(context) };
    if (action === 'list') {
      status('Listing phone files');
      return jsonResult(await phoneUse.listFiles(serial, { path, ...(after !== undefined && { after }) }, call));
    }
    if (!local) throwBadRequest(noLocal);
    status('Copying phone file');
    let shownAt = -statusEveryMs;
    const progress = (bytes: number, size: number) => {
      if (performance.now() - shownAt < statusEveryMs) return;
      shownAt = performance.now();
      status(`Copying phone file: ${Math.floor((100 * bytes) / size)}%`);
    };
    const copy = { action, path, local: resolveInside(baseFolder(context), local), progress };
    return phoneUse.copyFile(serial, copy, call);
  },
});
