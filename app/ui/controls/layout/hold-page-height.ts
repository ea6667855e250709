interface OnScroller {
  currentTarget: HTMLElement;
}

/** Handlers for a `Page`: what folds away after a click does not pull the page down under the person's hand. */
export const holdPageHeight = {
  onClickCapture({ currentTarget: { firstElementChild: column } }: OnScroller): void {
    if (column instanceof HTMLElement) column.style.minHeight = `${column.offsetHeight}px`;
  },
  onScroll({ currentTarget: { firstElementChild: column, scrollTop, clientHeight } }: OnScroller): void {
    if (!(column instanceof HTMLElement) || !column.style.minHeight || !column.parentElement) return;
    const { paddingTop, paddingBottom } = getComputedStyle(column.parentElement);
    const bottom = Math.ceil(
      scrollTop + clientHeight - Number.parseFloat(paddingTop) - Number.parseFloat(paddingBottom),
    );
    if (bottom < Number.parseFloat(column.style.minHeight)) column.style.minHeight = `${bottom}px`;
  },
};
