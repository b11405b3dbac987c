-- Voiding a sale restores the asking price that the sale changed. So the old price is added to the event of the sale.
update device_event sold set before = sold.before || jsonb_build_object('asking_paisa', revised.before -> 'asking_paisa')
from device_event revised
where (revised.shop_id, revised.device_id, revised.document_id) = (sold.shop_id, sold.device_id, sold.document_id)
  and revised.type = 'price_changed' and revised.before ? 'asking_paisa' and sold.type = 'sold' and not sold.reversed;
