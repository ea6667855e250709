import { paneMethods } from '../../../common/methods/pane.ts';
import { registrar } from '../registrar.ts';
import { listPaneTargets, openInPane, sharePane } from './pane.ts';

export const registerPaneRpc = registrar(paneMethods, {
  'pane.targets': { agent: 'setup', secure: true, run: listPaneTargets },
  'pane.open': { agent: 'setup', secure: true, run: openInPane },
  'pane.share': { agent: 'setup', secure: true, run: sharePane },
});
