/** What reports show under the filters of their windows: their pages load them here as in the program, and the host's handlers answer. */
import type { Bridge } from '../src/contract/bridge.ts';
import { session } from '../src/data/session.ts';
import { engineReportHandlers } from '../src/host/requests/engine-reports.ts';
import { journalHandlers } from '../src/host/requests/journal.ts';
import { ledgerHandlers } from '../src/host/requests/ledger.ts';
import { masterDataHandlers } from '../src/host/requests/master-data.ts';
import { stockReportHandlers } from '../src/host/requests/stock-reports.ts';
import { FINAL_ACCOUNT_NAMES } from '../src/shared/accounts/trial-balance.ts';
import { loadLedgerSourceRows } from '../src/ui/kits/report/account-balances.ts';
import { loadFinalAccountStatement } from '../src/ui/screens/final-account-preview/final-account-statement.ts';
import { loadLedgerPreviewRows } from '../src/ui/screens/ledger-preview/ledger-preview.ts';
import {
  invoiceProfit,
  materialProfit,
  materialsInventory,
  materialTotals,
  warehouseTotals,
} from '../src/ui/screens/material-report/report-forms.ts';
import { loadMaterialStatement } from '../src/ui/screens/material-statement/material-statement.ts';

const handlers = {
  ...{ ...engineReportHandlers, ...journalHandlers, ...ledgerHandlers, ...masterDataHandlers },
  ...stockReportHandlers,
  getActiveDatabase: () => Promise.resolve(session.activeDatabase),
};

export interface Question {
  fromDate: string;
  toDate: string;
  /** The account of a customer or supplier. */
  party: { id: number; accountNumber: string };
  material: { id: number; materialName: string; groupName: string };
  warehouseName: string;
  /** Of the ledger and the list of balances; empty for each account's own. */
  currencyName: string;
}

/** By what each figure tells; what isn't there is nothing. */
export type Figures = Map<string, number>;

const sum = <Row>(rows: readonly Row[], amount: (row: Row) => number): number =>
  rows.reduce((total, row) => total + amount(row), 0);

/** What is missing for the books to balance. */
export async function readDifferences(toDate: string): Promise<number[]> {
  const answer = await engineReportHandlers.getReliableFinalAccounts({ toDate }, null);
  if (!answer.ok) throw new Error(answer.error);
  const { trialBalance, balanceSheet } = answer.report;
  return [trialBalance.difference, balanceSheet.result];
}

export async function readReports(question: Question): Promise<Figures> {
  globalThis.morvaneWindow = handlers as unknown as Bridge;
  const { party, material, warehouseName, currencyName, ...period } = question;
  const how = { force: false };
  const nobody = { customerId: '', customerNumber: '', customerName: '' };
  const noAccount = { accountId: '', accountNumber: '', accountName: '' };
  const all = { materialId: '', materialNumber: '', materialName: '', groupNumber: '', groupName: '' };
  const ofMaterial = { ...all, materialId: String(material.id), materialName: material.materialName };
  const ofGroup = { ...all, groupName: material.groupName };
  const figures: Figures = new Map();

  const ledger = await loadLedgerPreviewRows(
    {
      ...{ ...noAccount, ...nobody, accountId: String(party.id), currencyName },
      ...{ showInvoiceDetails: false, ownMovements: false },
    },
    { ...how, period },
  );
  if (ledger.mode === 'detail') {
    figures.set(
      'ledger, debit less credit',
      sum(ledger.rows, ({ debit, credit }) => debit - credit),
    );
    figures.set('ledger, balance', ledger.rows[0]?.balance ?? 0);
    figures.set('ledger, before', ledger.before);
  }
  const received = await loadLedgerPreviewRows(
    {
      ...{ ...noAccount, ...nobody, accountNumber: '131', customerId: String(party.id), currencyName: '' },
      ...{ showInvoiceDetails: false, ownMovements: false },
    },
    { ...how, period },
  );
  if (received.mode === 'detail') figures.set('box with the party', received.rows[0]?.balance ?? 0);
  const balances = await loadLedgerSourceRows({ ...period, currencyName }, how);
  const balance = balances.rows.find(({ accountNumber }) => accountNumber === party.accountNumber);
  figures.set('list of balances', balance?.balance ?? 0);

  for (const [name, limits] of Object.entries({
    statement: {},
    'statement of a warehouse': { warehouseName },
    'statement of a party': { accountId: String(party.id), accountNumber: party.accountNumber },
    'statement of a party and a warehouse': {
      ...{ accountId: String(party.id), accountNumber: party.accountNumber, warehouseName },
    },
  })) {
    const { rows } = await loadMaterialStatement(
      {
        ...{ ...period, ...ofMaterial, ...noAccount, warehouseName: '', unitName: '', currencyName: '' },
        ...{ showWarehouse: true, showUnit: true, reportTitle: '', ...limits },
      },
      how,
    );
    figures.set(
      `${name}, in`,
      sum(rows, ({ quantityIn }) => quantityIn),
    );
    figures.set(
      `${name}, out`,
      sum(rows, ({ quantityOut }) => quantityOut),
    );
    figures.set(`${name}, balance`, rows[0]?.balance ?? 0);
  }

  const request = { ...period, ...how, ...nobody, ...all };
  const isMeant = ({ materialId }: { materialId: string | null }) => materialId === String(material.id);
  const totals = (await materialTotals.load(request)).find(isMeant);
  figures.set('movements of the material, in', totals?.quantityIn ?? 0);
  figures.set('movements of the material, out', totals?.quantityOut ?? 0);
  const warehouse = (await warehouseTotals.load(request)).find((row) => row.warehouseName === warehouseName);
  figures.set('value of the warehouse', warehouse?.inventoryValue ?? 0);
  for (const [name, limits] of Object.entries({ material: ofMaterial, group: ofGroup })) {
    const stock = await materialsInventory.load({ ...request, ...limits });
    figures.set(
      `stock of the ${name}`,
      sum(stock, ({ quantity }) => quantity),
    );
    figures.set(
      `value of the ${name}`,
      sum(stock, ({ inventoryValueBase }) => inventoryValueBase),
    );
    const profit = await materialProfit.load({ ...request, ...limits });
    figures.set(
      `sales of the ${name}`,
      sum(profit, ({ revenue }) => revenue),
    );
    figures.set(
      `cost of the ${name}`,
      sum(profit, ({ cost }) => cost),
    );
  }
  const invoices = await invoiceProfit.load({ ...request, customerId: String(party.id) });
  figures.set(
    'sales to the party',
    sum(invoices, ({ revenue }) => revenue),
  );
  figures.set(
    'cost of sales to the party',
    sum(invoices, ({ cost }) => cost),
  );

  const profitLoss = await loadFinalAccountStatement({
    ...{
      accountType: FINAL_ACCOUNT_NAMES.profitLoss,
      ...period,
      warehouseName: '',
      inventoryPricingPolicy: '',
    },
  });
  figures.set('earned in the period', profitLoss.resultValue);
  return figures;
}
