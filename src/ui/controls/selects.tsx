/** The two selects of the program: one over `<option>`s, one over a plain list of texts. */

import { Children, isValidElement, type ComponentProps, type ReactNode } from 'react';
import { BasicDropdown, type DropdownItem } from './dropdown.tsx';

interface AppSelectProps {
  value: string | number;
  onChange: (event: { target: { value: string }; currentTarget: { value: string } }) => void;
  children: ReactNode;
  disabled?: boolean;
  className?: string;
  ariaLabel?: string;
  placeholder?: string;
  autoFocus?: boolean;
}

const textOf = (content: ReactNode): string => Children.toArray(content).join('');

/** The options among the children, those within fragments included. */
export function flattenOptionChildren(children: ReactNode): DropdownItem[] {
  return Children.toArray(children).flatMap((child) => {
    if (!isValidElement<ComponentProps<'option'>>(child)) return [];
    if (child.type !== 'option')
      return typeof child.type === 'symbol' ? flattenOptionChildren(child.props.children) : [];
    const { value, children: content, disabled } = child.props;
    return [{ id: String(value ?? textOf(content)), label: textOf(content), disabled: Boolean(disabled) }];
  });
}

/** Used like a native select: `<AppSelect value onChange><option value="1">…</option></AppSelect>`. */
export const AppSelect = ({
  value,
  onChange,
  children,
  placeholder = 'اختر',
  className = '',
  ...rest
}: AppSelectProps) => (
  <BasicDropdown
    label={placeholder}
    items={flattenOptionChildren(children)}
    selectedId={String(value)}
    className={`app-select ${className}`}
    onChoose={({ id }) => {
      const target = { value: id };
      onChange({ target, currentTarget: target });
    }}
    {...rest}
  />
);

interface InlineSelectProps {
  value: string;
  options: readonly string[];
  onChange: (option: string) => void;
  ariaLabel?: string;
  disabled?: boolean;
  optionLabel?: (option: string) => string;
  searchable?: boolean;
  searchPlaceholder?: string;
}

/** Without options the present value is offered alone. */
export function InlineSelect({
  value,
  options,
  onChange,
  ariaLabel,
  disabled = false,
  optionLabel = (option) => option,
  searchable = false,
  searchPlaceholder = 'ابحث',
}: InlineSelectProps) {
  const offered = options.length > 0 ? options : value ? [value] : [];
  return (
    <BasicDropdown
      label={ariaLabel || 'اختر'}
      items={offered.map((option) => ({ id: option, label: optionLabel(option) }))}
      selectedId={value}
      onChoose={({ id }) => onChange(id)}
      disabled={disabled}
      ariaLabel={ariaLabel}
      className="purchase-inline-select"
      search={
        searchable ? { placeholder: searchPlaceholder, nothingFound: 'لا توجد عملة مطابقة' } : undefined
      }
    />
  );
}
