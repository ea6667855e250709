import { type AppPermission, isAppPermission } from '../blocks/message/app-attrs.ts';
import { eachField } from '../columns.ts';
import { isPlainObject } from '../json.ts';

/** The widget of a to-do made from a mini-app: it points at the block and holds no copy of it. */
type AppAnchor = {
  type: 'app';
  messageId: string;
  index: number;
  permissions: AppPermission[];
  title?: string;
  expand?: true;
};

export function makeAppAnchor(
  messageId: string,
  index: number,
  block: { permissions?: unknown; title?: unknown; expand?: unknown },
): AppAnchor {
  const { permissions, title, expand } = block;
  return eachField<AppAnchor>({
    type: 'app',
    messageId,
    index,
    permissions: Array.isArray(permissions) ? permissions.filter(isAppPermission) : [],
    title: typeof title === 'string' && title ? title : undefined,
    expand: expand === true || undefined,
  });
}

export function appAnchor(widget: unknown): AppAnchor | undefined {
  if (!isPlainObject(widget) || widget.type !== 'app') return undefined;
  const { messageId, index } = widget;
  const valid = typeof messageId === 'string' && messageId && typeof index === 'number' && Number.isInteger(index);
  return valid && index >= 0 ? makeAppAnchor(messageId, index, widget) : undefined;
}
