/** Presses a button for a key, and leads back to the field where that was pressed: the clerk types on there. */

const fields = new WeakMap<Element, HTMLElement>();

/** As a click does: what the field under the cursor holds is taken over first. */
export function pressByKey(button: HTMLButtonElement): void {
  const field = document.activeElement;
  button.focus();
  if (field instanceof HTMLElement && field !== button) fields.set(button, field);
  button.click();
}

/** Once the button has done its work, if the cursor still waits there. */
export function returnToField(): void {
  const button = document.activeElement;
  const field = button && fields.get(button);
  if (!field?.isConnected) return;
  fields.delete(button!);
  field.focus();
}
