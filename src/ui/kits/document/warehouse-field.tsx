/** The warehouse in the head of a document. Enter leads on from it to the next one that is missing, and then to the lines. */

import { useEffect, useEffectEvent } from 'react';
import { Field } from '../../controls/field.tsx';
import { WarehousePickerField } from '../../controls/warehouse-picker-field.tsx';
import { isActiveWarehouse, warehouseNameIn } from '../../lookups.ts';
import type { OpenDocument } from './use-document.ts';
import { goOnFrom } from './use-way-to-lines.ts';

interface WarehouseFieldProps<Form, Name extends keyof Form & string> {
  document: OpenDocument<Form>;
  name: Name;
  label: string;
  /** Names of warehouses, as `useWarehouseCards` gives them. */
  options: readonly string[];
  /** The pattern's own stays. Where it has none, or that was stopped meanwhile, one must be chosen. */
  isLocked?: boolean;
  /** Without it no document of this kind is saved. */
  isNeeded?: boolean;
  /** Where the company has one alone, nobody has to choose it. */
  proposesOnly?: boolean;
}

export function WarehouseField<Form, Name extends keyof Form & string>(
  props: WarehouseFieldProps<Form, Name>,
) {
  const { document: shown, name, label, options, isLocked = false, isNeeded = true } = props;
  const { proposesOnly = isNeeded } = props;
  const value = shown.form[name] as string;
  const own = shown.untouched[name] as string;
  const change = (warehouseName: string) => ({ [name]: warehouseName }) as unknown as Partial<Form>;

  const [only] = options.length === 1 ? options : [];
  const proposeOnly = useEffectEvent(() => {
    if (only && proposesOnly && value === '' && shown.isNew) shown.fillUntyped(change(only));
  });
  useEffect(() => proposeOnly(), [only, value, proposesOnly, shown.isNew]);

  return (
    <Field label={label}>
      <span data-field={name} data-needed={isNeeded || undefined} className="field__control">
        <WarehousePickerField
          value={warehouseNameIn(value)}
          options={options}
          placeholder=""
          disabled={isLocked && own !== '' && isActiveWarehouse(own)}
          onEnter={goOnFrom}
          onChange={(warehouseName) => shown.set(change(warehouseName))}
        />
      </span>
    </Field>
  );
}
