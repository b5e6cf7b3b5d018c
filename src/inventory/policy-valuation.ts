/** The value of stock under the seven policies that final accounts offer, from the stored movements. */
import { COSTING_EPSILON as EPSILON, roundNumber, toNumber, toSortableSequenceKey } from './stock-events.ts';
import {
  normalizeInventoryValuationPolicy,
  type InventoryValuationPolicy,
} from '../shared/stock/valuation-policies.ts';
import { cleanText, compareTexts, readField } from '../shared/values.ts';

export interface PolicyBalance {
  warehouseKey: string;
  warehouseName: string;
  materialKey: string;
  itemName: string;
  quantity: number;
  value: number;
  unitCost: number;
  policy: InventoryValuationPolicy;
}

interface FifoLayer {
  quantity: number;
  unitCost: number;
}

/** One warehouse and material while its movements are replayed. */
interface PolicyBalanceState {
  warehouseKey: string;
  warehouseName: string;
  materialKey: string;
  itemName: string;
  quantity: number;
  /** What the costing itself carries. */
  defaultValue: number;
  lastKnownCost: number;
  lastInboundCost: number;
  maximumInboundCost: number;
  maximumPurchaseCost: number;
  inboundQuantity: number;
  inboundValue: number;
  purchaseQuantity: number;
  purchaseValue: number;
  lastPurchaseCost: number;
  lastPurchaseNetCost: number;
  /** Oldest first; those before `firstLayer` are used up. */
  layers: FifoLayer[];
  firstLayer: number;
  /** Sum of the unit costs of the layers that are left. */
  layerCosts: number;
  /** Issued while no layer was left to cover it. */
  layerDeficit: number;
}

/** What the policies need to know of a movement. */
export interface PolicyMovement {
  warehouseKey: string;
  warehouseName: string;
  materialKey: string;
  itemName: string;
  sourceType: string;
  sourceLineId: string;
  quantityDelta: number;
  unitCost: number;
  /** As the costing carries it. */
  valueDelta: number;
  /** The part of a purchase price that is left after the discounts and additions of its whole invoice. */
  purchaseNetFactor: number;
}

/** Rows under their column names or in camelCase, as the costing stored them. */
export function replayInventoryValuationPolicy(
  rows: readonly object[],
  requestedPolicy: unknown = 'default',
): { policy: InventoryValuationPolicy; balances: PolicyBalance[] } {
  const policy = normalizeInventoryValuationPolicy(requestedPolicy);
  const keyed = rows.map((row) => ({ row, key: toSortableSequenceKey(readField(row, 'sequence_key')) }));
  keyed.sort((left, right) => compareTexts(left.key, right.key));
  return {
    policy,
    balances: valueMovements(
      keyed.map(({ row }) => readMovement(row)),
      policy,
    ),
  };
}

/** The movements stand in their order. */
export function valueMovements(
  movements: readonly PolicyMovement[],
  policy: InventoryValuationPolicy,
): PolicyBalance[] {
  const states = new Map<string, PolicyBalanceState>();
  // Shared by all warehouses: goods arrive at the cost at which another one gave them out.
  const transferCosts = new Map<string, number>();
  for (const movement of movements) {
    const { warehouseKey, materialKey } = movement;
    if (!warehouseKey || !materialKey) continue;
    const key = `${warehouseKey}::${materialKey}`;
    let state = states.get(key);
    if (!state) states.set(key, (state = openState(warehouseKey, materialKey)));

    if (movement.quantityDelta > EPSILON) receive(state, movement, transferCosts);
    else if (movement.quantityDelta < -EPSILON) issue(state, movement, transferCosts, policy);
    state.quantity = roundNumber(state.quantity + movement.quantityDelta);
    state.defaultValue = roundNumber(state.defaultValue + movement.valueDelta);
    state.warehouseName = movement.warehouseName || state.warehouseName;
    state.itemName = movement.itemName || state.itemName;
  }
  return [...states.values()].map((state) => closeState(state, policy));
}

const openState = (warehouseKey: string, materialKey: string): PolicyBalanceState => ({
  warehouseKey,
  warehouseName: '',
  materialKey,
  itemName: '',
  quantity: 0,
  defaultValue: 0,
  lastKnownCost: 0,
  lastInboundCost: 0,
  maximumInboundCost: 0,
  maximumPurchaseCost: 0,
  inboundQuantity: 0,
  inboundValue: 0,
  purchaseQuantity: 0,
  purchaseValue: 0,
  lastPurchaseCost: 0,
  lastPurchaseNetCost: 0,
  layers: [],
  firstLayer: 0,
  layerCosts: 0,
  layerDeficit: 0,
});

function readMovement(row: object): PolicyMovement {
  const text = (column: string) => cleanText(readField(row, column));
  return {
    warehouseKey: text('warehouse_key'),
    warehouseName: text('warehouse_name'),
    materialKey: text('material_key'),
    itemName: text('item_name'),
    sourceType: text('source_type'),
    sourceLineId: text('source_line_id'),
    quantityDelta: toNumber(readField(row, 'quantity_delta')),
    unitCost: Math.max(toNumber(readField(row, 'unit_cost_base')), 0),
    valueDelta: toNumber(readField(row, 'value_delta_base')),
    purchaseNetFactor: toNumber(readField(row, 'purchase_net_factor') ?? 1, 1),
  };
}

function receive(
  state: PolicyBalanceState,
  movement: PolicyMovement,
  transferCosts: Map<string, number>,
): void {
  const { quantityDelta: quantity, sourceType } = movement;
  const transferred = sourceType === 'transfer_in' ? transferCosts.get(movement.sourceLineId) : undefined;
  const cost = Math.max(transferred ?? movement.unitCost, 0);
  state.inboundQuantity = roundNumber(state.inboundQuantity + quantity);
  state.inboundValue = roundNumber(state.inboundValue + quantity * cost);
  state.lastInboundCost = cost || state.lastInboundCost;
  state.lastKnownCost = cost || state.lastKnownCost;
  state.maximumInboundCost = Math.max(state.maximumInboundCost, cost);
  if (sourceType === 'purchase') {
    const netFactor = Math.max(movement.purchaseNetFactor, 0) || 1;
    state.purchaseQuantity = roundNumber(state.purchaseQuantity + quantity);
    state.purchaseValue = roundNumber(state.purchaseValue + quantity * cost);
    state.maximumPurchaseCost = Math.max(state.maximumPurchaseCost, cost);
    state.lastPurchaseCost = cost;
    state.lastPurchaseNetCost = roundNumber(cost * netFactor);
  }
  addFifoLayer(state, quantity, cost);
}

function issue(
  state: PolicyBalanceState,
  movement: PolicyMovement,
  transferCosts: Map<string, number>,
  policy: InventoryValuationPolicy,
): void {
  const quantity = -movement.quantityDelta;
  const costBefore = stateUnitCostForPolicy(state, policy === 'fifo' ? 'average' : policy);
  const { consumedValue, uncoveredQuantity } = consumeFifoLayers(state, quantity);
  if (movement.sourceType === 'transfer_out' && movement.sourceLineId) {
    const covered = quantity - uncoveredQuantity;
    const layerCost = covered > EPSILON ? consumedValue / covered : 0;
    transferCosts.set(movement.sourceLineId, (policy === 'fifo' && layerCost) || costBefore);
  }
  state.lastKnownCost = costBefore || movement.unitCost || state.lastKnownCost;
}

function stateUnitCostForPolicy(state: PolicyBalanceState, policy: InventoryValuationPolicy): number {
  const fallback = state.lastInboundCost || state.lastKnownCost;
  switch (policy) {
    case 'maximum':
      return state.maximumPurchaseCost || state.maximumInboundCost || fallback;
    case 'average':
      if (state.purchaseQuantity > EPSILON) return state.purchaseValue / state.purchaseQuantity;
      return state.inboundQuantity > EPSILON ? state.inboundValue / state.inboundQuantity : fallback;
    case 'last-purchase':
      return state.lastPurchaseCost || fallback;
    case 'last-purchase-net':
      return state.lastPurchaseNetCost || state.lastPurchaseCost || fallback;
    case 'layer-average': {
      const open = state.layers.length - state.firstLayer;
      return open > 0 ? state.layerCosts / open : fallback;
    }
    case 'fifo':
    case 'default':
      return fallback;
  }
}

function consumeFifoLayers(
  state: PolicyBalanceState,
  quantity: number,
): { consumedValue: number; uncoveredQuantity: number } {
  let remaining = Math.max(quantity, 0);
  let value = 0;
  for (
    let layer = state.layers[state.firstLayer];
    layer && remaining > EPSILON;
    layer = state.layers[state.firstLayer]
  ) {
    const consumed = Math.min(layer.quantity, remaining);
    value += consumed * layer.unitCost;
    layer.quantity = roundNumber(layer.quantity - consumed);
    remaining = roundNumber(remaining - consumed);
    if (layer.quantity <= EPSILON) {
      state.firstLayer += 1;
      state.layerCosts -= layer.unitCost;
    }
  }
  if (remaining > EPSILON) state.layerDeficit = roundNumber(state.layerDeficit + remaining);
  return { consumedValue: roundNumber(value), uncoveredQuantity: remaining };
}

/** A receipt first covers what was issued before it. */
function addFifoLayer(state: PolicyBalanceState, quantity: number, unitCost: number): void {
  const covered = state.layerDeficit > EPSILON ? Math.min(state.layerDeficit, quantity) : 0;
  state.layerDeficit = roundNumber(state.layerDeficit - covered);
  const left = roundNumber(quantity - covered);
  if (left <= EPSILON) return;
  state.layers.push({ quantity: left, unitCost });
  state.layerCosts += unitCost;
}

function closeState(state: PolicyBalanceState, policy: InventoryValuationPolicy): PolicyBalance {
  const quantity = roundNumber(state.quantity);
  const value = roundNumber(getValue(state, policy));
  return {
    warehouseKey: state.warehouseKey,
    warehouseName: state.warehouseName,
    materialKey: state.materialKey,
    itemName: state.itemName,
    quantity,
    value,
    unitCost: Math.abs(quantity) > EPSILON ? roundNumber(value / quantity) : 0,
    policy,
  };
}

function getValue(state: PolicyBalanceState, policy: InventoryValuationPolicy): number {
  if (policy === 'default' || policy === 'average') return state.defaultValue;
  if (policy !== 'fifo') return state.quantity * stateUnitCostForPolicy(state, policy);
  if (state.quantity < -EPSILON) return state.quantity * state.lastKnownCost;
  return state.layers
    .slice(state.firstLayer)
    .reduce((sum, layer) => sum + layer.quantity * layer.unitCost, 0);
}
