// What shops, banks and subscriptions call things in other languages than English and German, which have lists of their own.

const finish = `valider|confirmer|finaliser|passer|realizar|hacer|confirmar|finalizar|completar|tramitar|fazer|concluir|enviar|
  conferma|completa|invia|concludi|effettua|potwierdź|złóż|wyślij|potvrdit|dokončit|odeslat|slutför|bekräfta|lägg|gennemfør|
  fullfør|bekræft|bekreft|vahvista|plasează|trimite|finalizează|confirmă|оформить|подтвердить|оформити|підтвердити`;
const the = 'la|le|l|ma|mon|votre|el|tu|su|mi|o|a|seu|sua|il';
const order = `commande|paiement|achat|virement|réservation|pedido|compra|pago|reserva|transferencia|encomenda|pagamento|
  transferência|ordine|acquisto|prenotazione|bonifico|zamówienie|płatność|przelew|zakup|objednávku|platbu|nákup|köpet|köp|
  beställningen|beställning|betalningen|betalning|køb|kjøp|ordre|bestilling|betaling|tilaus|maksu|comanda|plata|заказ|покупку|
  подписку|платеж|платёж|оплату|замовлення`;

/** What a button says that pays or orders. */
export const paysAbroad = `(?:${finish}) (?:(?:${the}) )?(?:${order}),
  (?:bestelling|betaling|aankoop|boeking) (?:plaatsen|bevestigen|afronden), rendelés (?:elküldése|véglegesítése|leadása),
  (?:siparişi|ödemeyi) (?:onayla|tamamla|ver), ολοκλήρωση (?:παραγγελίας|αγοράς),
  payer, je paie, acheter, commander, je donne, faire un don, pagar, comprar, compra ahora, pedir ahora, donar, doar, paga,
  pagare, acquista, compra, ordina ora, dona, betalen, betaal, kopen, koop nu, bestel, afrekenen, doneren, zapłać, płacę, kup,
  kupuję, zamów, zamawiam, zaplatit, koupit, objednat, betala, köp, beställ, betal, køb, kjøp, bestil, bestill, maksa, osta,
  tilaa, fizetés, fizetek, megveszem, megrendelem, megrendelés elküldése, plătește, plătesc, cumpără, comandă acum, öde,
  satın al, sipariş ver, оплатить, купить, заказать, оплатити, сплатити, купити, замовити, πληρωμή, αγορά`.replace(
  /\|\s+/g,
  '|',
);
/** Chinese, Japanese and Korean put no blanks between words. */
export const paysInSigns =
  /(?:購入|注文|支払|购买|支付|付款|下单|提交订单|结算|結帳|購買|구매|결제|주문)(?!い?方法|方式|履歴|状況|内容|記録|记录|详情|내역|조회| ?수단| ?방법)/u;

/** What a button says that clearly leaves, looks or changes only what is shown. */
export const leavesAbroad = `
  annuler, retour, fermer, modifier, supprimer, retirer, non merci, plus tard, voir, afficher, détails, aide, panier, cancelar,
  volver, atrás, cerrar, editar, modificar, eliminar, quitar, ahora no, ver, mostrar, detalles, ayuda, cesta, voltar, fechar,
  alterar, remover, agora não, detalhes, ajuda, carrinho, annulla, indietro, chiudi, modifica, rimuovi, elimina, non ora, vedi,
  mostra, dettagli, aiuto, carrello, annuleren, terug, sluiten, wijzigen, bewerken, verwijderen, niet nu, bekijken, tonen, hulp,
  winkelwagen, anuluj, wstecz, wróć, zamknij, edytuj, zmień, usuń, nie teraz, pokaż, szczegóły, pomoc, koszyk, zrušit, zpět,
  zavřít, upravit, změnit, odebrat, smazat, teď ne, zobrazit, podrobnosti, nápověda, košík, avbryt, tillbaka, stäng, ändra,
  redigera, ta bort, inte nu, visa, detaljer, hjälp, varukorg, annuller, tilbage, tilbake, luk, lukk, rediger, endre, fjern,
  ikke nu, ikke nå, vis, hjælp, hjelp, kurv, peruuta, takaisin, sulje, muokkaa, poista, ei nyt, näytä, tiedot, ohje, ostoskori,
  mégse, vissza, bezárás, szerkesztés, módosítás, törlés, most nem, részletek, súgó, kosár, anulează, înapoi, închide, editează,
  modifică, șterge, nu acum, vezi, detalii, ajutor, coș, iptal, vazgeç, geri, kapat, düzenle, değiştir, sil, kaldır, şimdi değil,
  göster, ayrıntılar, yardım, sepet, отмена, отменить, назад, закрыть, изменить, удалить, не сейчас, показать, подробнее, помощь,
  корзина, скасувати, закрити, змінити, видалити, не зараз, показати, докладніше, кошик, ακύρωση, πίσω, κλείσιμο, επεξεργασία,
  διαγραφή, όχι τώρα, λεπτομέρειες, βοήθεια, καλάθι`;
export const leavesInSigns = /戻る|返回|取消|キャンセル|閉じる|关闭|變更|変更|修改|削除|删除|취소|뒤로|닫기|변경|삭제/u;

/** What stands before the means of payment that was picked. */
export const methodAbroad =
  `(?:mode|moyen) de paiement|payer (?:avec|par)|(?:método|forma|medio|meio) de pag(?:o|amento)|
  pagar co[nm]|(?:metodo|modalità) di pagamento|paga con|betaalmethode|betaalwijze|betalen met|(?:metoda|sposób|forma) płatności|
  (?:způsob|metoda) platby|betalningssätt|betalningsmetod|betala med|betalings(?:metode|måde|måte)|betal med|maksutapa|
  fizetési (?:mód|módszer)|metod[aă] de plată|ödeme (?:yöntemi|şekli)|способ оплаты|спосіб оплати|τρόπος πληρωμής|
  支払い?方法|付款方式|支付方式|결제 ?(?:수단|방법)`.replace(/\|\s+/g, '|');
