const ownNames = 'chart table steps timeline cards media file progress tabs form choice checklist timer upload review';

const pendingBlockLabels = new Map([
  ...ownNames.split(' ').map((type) => [type, type] as const),
  ['stats', 'numbers'],
  ['compare', 'comparison'],
  ['callout', 'note'],
  ['record', 'recorder'],
  ['approve', 'approval'],
  ['confirm', 'step'],
]);

export function blockLabel(type = ''): string {
  return pendingBlockLabels.get(type) ?? 'block';
}
