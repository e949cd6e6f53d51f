/*
 * Checks `isCommand` and `isListing` against labels in many languages, both those they must
 * recognise and those they must leave alone. Each check filters a list down to the labels judged
 * wrongly, or rightly for listings, and compares the result with what is expected, so a failure
 * shows the labels themselves.
 */
import { expect, test } from 'vitest'
import { isCommand, isListing } from './command-words.ts'

// The split also swallows the line break and indentation before a bar, so a continued line has to
// begin with one. Some labels test the spelling step: "SİL" becomes "sil", and the long "Send
// 250.00 EUR…" is cut to "send 250.00 eur to ada lo", which still begins with the command.
test('a button that orders, pays, sends, publishes or deletes is known by its words, in many languages', () => {
  const missed =
    `Buy now for 499 EUR|Place your order|Order tea|PAY $20|Confirm and pay|Proceed to pay|Book now|Send message
    |Submit|Post|Save & publish|Yes, delete it|Remove user|Move to trash|Checkout|Complete purchase|Share
    |Confirm|Comment|Reply|Subscribe for 9.99 a month|🗑️|🛒 Order|✓ Post|Order now|Make payment|Complete payment|Book appointment|Bid now
    |Jetzt kaufen|Zahlungspflichtig bestellen|Jetzt 499 € bezahlen|Nachricht senden|Beitrag veröffentlichen|Konto löschen
    |Acheter|Passer la commande|Payer 20 €|Envoyer|Publier|Supprimer
    |Comprar ahora|Realizar pedido|Pagar|Enviar|Publicar|Eliminar cuenta|Borrar
    |Comprar agora|Finalizar compra|Excluir|Apagar|Acquista ora|Ordina ora|Conferma l’ordine|Invia|Pubblica|Elimina
    |Nu kopen|Bestelling plaatsen|Afrekenen|Versturen|Verwijderen|Kup teraz|Kupuję i płacę|Wyślij|Opublikuj|Usuń
    |今すぐ買う|購入する|注文を確定する|送信|投稿する|削除|立即购买|提交订单|去支付|发送|发布|删除|刪除|구매하기|결제하기|삭제
    |Купить|Оформить заказ|Отправить|Удалить|Satın al|SATIN AL|SİL|KAUF ABSCHLIESSEN|Gönder|Send 250.00 EUR to Ada Lovelace for the invoice that came on Monday|Köp nu|Ta bort|Objednat
    |Cancel booking|Cancel my subscription|Yes, cancel|Buchung stornieren|Abo kündigen|Annuler la réservation|Annuler mon abonnement
    |Cancelar reserva|Cancelar la suscripción|Cancelar assinatura|Annulla prenotazione|Disdici|Abonnement opzeggen|Boeking annuleren
    |Anuluj rezerwację|Rezervasyonu iptal et|Отменить бронирование|إلغاء الحجز|予約をキャンセルする|解約する|取消订单|退订|예약 취소`
      .split(/\s*\|/)
      .filter(label => !isCommand(label))
  expect(missed).toEqual([])
})

// Different rules spare these: "Orders" is not the whole word "order", "Order by price" meets a
// lookahead, "How to pay" is a question, and the long mail loses its "send" when cut to 25
// characters.
test('what only shows, lists or chooses is no such button', () => {
  const alarms =
    `Show more pictures|Next page|Next|Continue|Orders|Your orders|Order by price|Order history|Order no. 17|Posts|Sent|Payments
    |Add to cart|Remove filter: Red|How to pay|Can I delete my account?|Books|Bookmark|Published 2024|Ada Lovelace, Monday: could you please send me the invoice again, thank you|Postcode|Close|Cancel|Cancel reply|Free cancellation|Cancelled bookings|Can I cancel my booking?
    |Weitere Bilder|Nächste Seite|Bestellungen|Meine Bestellungen|Filter löschen|Zahlen und Fakten|In den Warenkorb|Abbrechen|Kündigungsfrist|Kostenlos stornierbar
    |Annuler|Annulation gratuite|Cancelar|Cancelación gratuita|Annulla|Annuleren|Anuluj|İptal|Отменить|إلغاء|キャンセル|キャンセル料|予約のキャンセルについて|取消|免费取消|취소
    |Mes commandes|Page suivante|Supprimer les filtres|Comment payer|Mis pedidos|Ordenar por precio|Siguiente|Mi compra
    |Ordina per prezzo|I miei ordini|Carrello|Minhas compras|Boeken|Mijn bestellingen|Volgende|Zamówienia|Następna
    |注文履歴|購入履歴|次へ|支払い方法|我的订单|购买记录|支付方式|下一页|구매내역|다음`
      .split(/\s*\|/)
      .filter(isCommand)
  expect(alarms).toEqual([])
  // "Page 2" needs both a page word and a digit, while "»" passes by its sign alone.
  const listings = [
    'Search',
    'Suchen',
    'Next page',
    'Page 2',
    '»',
    '+',
    'Rechercher',
    'Apply filters',
    '検索',
    '下一页',
  ]
  expect(listings.filter(isListing)).toEqual(listings)
  // "Save page" lacks a digit or direction, "€ 20" lacks a page word, and the empty label matches
  // no pattern.
  expect(
    ['Continue', 'Sign in', 'Weiter', 'Save page', 'Sort code', '€ 20', '50', '↑', '×', ''].filter(isListing),
  ).toEqual([])
})
