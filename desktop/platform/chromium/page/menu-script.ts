/** The list of a field that nobody sees: the browser draws it over everything, and closes it as menus do. */
function showMenu(labels: string[]): Promise<number> {
  const name = 'tamsel-menu';
  document.getElementById(name)?.remove();
  const field = document.createElement('select');
  field.id = name;
  field.style.cssText = 'position:fixed;inset:0;width:100%;height:100%;opacity:0;pointer-events:none';
  for (const [at, label] of labels.entries())
    field.append(label === '' ? document.createElement('hr') : new Option(label, String(at)));
  document.body.append(field);
  field.selectedIndex = -1;
  field.focus();
  field.showPicker();
  return new Promise((resolve) => {
    field.onchange = () => resolve(Number(field.value));
    field.onblur = () => resolve(-1);
  }).then((chosen) => {
    field.remove();
    return Number(chosen);
  });
}

/** Gives which entry was chosen, or -1. One without a name is a line. */
export const menuScript = (labels: string[]) => `(${showMenu})(${JSON.stringify(labels)})`;
