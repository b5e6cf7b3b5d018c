import { expect, test } from 'vitest';
import { readRegistryFile } from './windows.ts';

test('moved folders are read with all their letters', () => {
  const bytes = Buffer.from('%USERPROFILE%\\Downloads\0', 'utf16le').toString('hex').match(/../g)!;
  const content = [
    '\ufeffWindows Registry Editor Version 5.00',
    '',
    '[HKEY_CURRENT_USER\\Software\\Microsoft\\Windows\\CurrentVersion\\Explorer\\User Shell Folders]',
    '"Personal"="C:\\\\Users\\\\سامر\\\\OneDrive\\\\المستندات"',
    `"{374D}"=hex(2):${bytes.slice(0, 20).join(',')},\\`,
    `  ${bytes.slice(20).join(',')}`,
    '"Count"=dword:00000001',
    '',
  ].join('\r\n');
  expect(readRegistryFile(content, { USERPROFILE: 'C:\\Users\\سامر' })).toEqual({
    Personal: 'C:\\Users\\سامر\\OneDrive\\المستندات',
    '{374D}': 'C:\\Users\\سامر\\Downloads',
  });
});
